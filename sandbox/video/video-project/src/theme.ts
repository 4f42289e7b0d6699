export const theme = {
  ink: '#f7f3ea',
  accent: '#ffd27d',
  night: '#0b1f4d',
}
