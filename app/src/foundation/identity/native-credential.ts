/**
 * The C boundary of the credential library, and nothing else. Both functions are bound at once, so that a library
 * that lacks one counts as missing before any credential depends on it.
 */

export interface NativeCredential {
  /** The token's length in bytes; 0 or below is a failure. */
  seal(mid: string, qid: string, isProd: number, out: Uint8Array, outCap: number): number
  /** 0 on success. */
  open(
    token: string,
    isProd: number,
    mid: Uint8Array,
    midCap: number,
    qid: Uint8Array,
    qidCap: number,
  ): number
}

export function loadNativeCredential(libraryPath: string): NativeCredential {
  const koffi: typeof import('koffi') = require('koffi')
  const library = koffi.load(libraryPath)
  return {
    seal: library.func(
      'int orvo_seal_credential(const char *mid, const char *qid, int is_prod, ' +
        '_Out_ uint8_t *out, int out_cap)',
    ),
    open: library.func(
      'int orvo_open_credential(const char *token, int is_prod, ' +
        '_Out_ uint8_t *mid, int mcap, _Out_ uint8_t *qid, int qcap)',
    ),
  }
}
