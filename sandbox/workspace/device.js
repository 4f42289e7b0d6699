/** The first section, and the only one that a plain browser shows too. */

sample.card('device', '设备', ({ row }) => {
  row('id', '设备')(location.hostname.split('.')[0])
  row('version', '客户端版本')(window.external.GetVersion?.() || '未在客户端中打开')
})
