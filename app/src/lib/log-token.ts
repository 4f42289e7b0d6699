const MAX_LENGTH = 96

/** A value from outside as one harmless word of a log line. */
export function logToken(value: unknown): string {
  return String(value ?? '')
    .slice(0, MAX_LENGTH)
    .replace(/[^\w.:-]/g, '_')
}
