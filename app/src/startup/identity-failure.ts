/** What the user reads when the client can't start for want of a usable device identity. */
import { MissingLibraryError } from '../foundation/identity/credential'
import { publicErrorCode } from '../lib/coded-error'

export const IDENTITY_FAILURE_TITLE = 'Orvodesk 无法启动'

export function describeIdentityFailure(error: unknown, deviceFile: string): string {
  if (error instanceof MissingLibraryError)
    return `缺少程序文件 ${error.fileName}。\n\n请重新安装 Orvodesk。`
  const code = publicErrorCode(error, 'IDENTITY_OPERATION_FAILED')
  return `设备身份文件无法使用（${code}）：\n${deviceFile}\n\n请确认当前用户可以读写该文件，并且文件内容完整，然后重新启动 Orvodesk。`
}
