/** Tells the user why voice input can't start, and leads to the permission that single keys need on macOS. */
import type { MessageBoxOptions } from 'electron'
import type { NotificationPresenter } from '../notify/notification-presenter'

const INPUT_MONITORING_SETTINGS =
  'x-apple.systempreferences:com.apple.preference.security?Privacy_ListenEvent'

const BODIES: Record<string, string> = {
  CAPTURE_BUSY: '其他窗口正在使用语音输入，请先结束录音。',
  STILL_SENDING: '上一段语音还在发送，请稍后再说。',
  AUTH_REQUIRED: '请打开欧沃Desk并登录后使用桌面语音。',
  INPUT_MONITORING_REQUIRED:
    '单键语音快捷键需要输入监控权限。点击此通知，在隐私与安全性 → 输入监控中开启欧沃Desk；若系统要求，请退出并重新打开应用。也可在常规设置中改用组合快捷键。',
  FN_DEVICE_UNAVAILABLE:
    '当前键盘未提供支持的 Fn 信号，请连接 Apple 键盘，或在常规设置中改用组合快捷键。',
}
const OTHER_FAILURE = '无法启动桌面语音，请重启欧沃Desk后重试。'

const GUIDE: MessageBoxOptions = {
  type: 'info',
  title: '开启单键语音快捷键',
  message: '单键语音快捷键需要输入监控权限',
  detail:
    '在系统设置的“隐私与安全性 → 输入监控”中开启欧沃Desk。开发版请选择 Electron。' +
    '若系统要求，请退出并重新打开应用。也可以稍后在常规设置中改用组合快捷键。',
  buttons: ['前往设置', '稍后'],
  defaultId: 1,
  cancelId: 1,
}

export interface VoiceNoticeServices {
  presenter: Pick<NotificationPresenter, 'systemNotification'>
  /** Resolves to nothing when the client quits first. */
  showMessageBox(options: MessageBoxOptions): Promise<{ response: number } | undefined>
  openExternal(url: string): Promise<unknown>
  requestPermission(): unknown
}

export function showVoiceNotice(code: string, services: VoiceNoticeServices) {
  const needsPermission = code === 'INPUT_MONITORING_REQUIRED'
  const notification = services.presenter.systemNotification({
    title: '桌面语音暂不可用',
    body: BODIES[code] ?? OTHER_FAILURE,
    onClick: needsPermission ? openInputMonitoring : undefined,
  })
  if (!needsPermission) return
  // Notifications can be turned off.
  if (notification) notification.once('failed', showGuide)
  else setImmediate(showGuide)

  function showGuide() {
    services
      .showMessageBox(GUIDE)
      .then(answer => answer?.response === 0 && openInputMonitoring())
      .catch(() => {}) // the shortcut can still be changed in the settings
  }

  function openInputMonitoring() {
    services.requestPermission()
    services.openExternal(INPUT_MONITORING_SETTINGS).catch(() => {}) // the text names the way too
  }
}
