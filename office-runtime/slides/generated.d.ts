/** The module that scripts/office-runtime.ts generates. */
declare module 'slides:worker-text' {
  const text: string
  export default text
}
