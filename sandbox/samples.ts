/** What the sample service knows: two users, two devices, and every configuration the client asks for. */
import deployment from '../app/deployment.json' with { type: 'json' }

export interface SampleDevice {
  id: string
  name: string
  /** 0 a cloud device, 4 a computer with the client. */
  type: number
  status: string
  vm_status: number
  origin_status: number
  /** For a computer, its device id and the account's qid, joined by an underscore. */
  box_sn: string
  url: string
}

export const SAMPLE_USER = { uid: '10001', nickname: '示例用户' }
export const OTHER_USER = { uid: '10002', nickname: '另一位用户' }
export const SAMPLE_USERS = [SAMPLE_USER, OTHER_USER] as const

/** Like a real one, its `Q` names the account. */
export const loginOf = ({ uid }: { uid: string }) => ({
  Q: encodeURIComponent(`qid=${uid}&id=sample-Q`),
  T: `sample-T-${uid}`,
})

export const SAMPLE_DEVICES = [
  sampleDevice({ id: '0123456789abcdef0123456789abcdef', name: '示例云端设备', type: 0 }),
  sampleDevice({ id: 'fedcba9876543210fedcba9876543210', name: '示例电脑', type: 4 }),
]

export function sampleDevice(
  device: Partial<SampleDevice> & Pick<SampleDevice, 'id' | 'type'>,
): SampleDevice {
  const letter = device.type === 4 ? 'n' : 'p'
  return {
    name: '示例设备',
    status: 'online',
    vm_status: 1,
    origin_status: 1,
    box_sn: '',
    url: `https://${letter}${device.id}.${deployment.workHost}`,
    ...device,
  }
}

/** Values come plain or as {value}, as from the real content system. */
export const SAMPLE_CLOUD_CONFIG: Record<string, object> = {
  assistant_local_orvodesk_upgrade_config: { map: { upgrade_timeout: 3600 } },
  assistant_orvodesk_windows_tarn_entry: {
    map: {
      file_parse_support_type: { value: '["pdf","docx","xlsx","pptx","txt","md","png","jpg"]' },
      file_parse_quick_issue: { value: '[{"title":"总结要点","query":"请总结这份文件的要点"}]' },
      speed_ball_trigger: { value: 'mini_window' },
      small_window_mode: { value: 'quick_qa' },
    },
  },
  assistant_local_orvo_work_agent_common_config: {
    map: { inspector_whites: { value: '{"enable":false,"items":[]}' } },
  },
  assistant_orvodesk_wechat_share: {
    map: { send: '请整理这些内容。', organize: '请提炼这些内容。', image: '请说明这些图片。' },
  },
}
