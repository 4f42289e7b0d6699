/** The page that completes a login when the login system's own jump page does not arrive. Raise the version with any change. */

export const VKPASS_PSP_FALLBACK_VERSION = '2026-10-20.1'

/** The query may choose only the callback's name, never a path of properties. */
export const CALLBACK_PATTERN = /^(?:(parent|top)\.)?(VkUserJsonp\d+)$/

export const VKPASS_PSP_FALLBACK_HTML = `<!doctype html>
<html>
<head><meta charset="utf-8"><meta name="referrer" content="no-referrer"></head>
<body><script>
(() => {
  const query = new URLSearchParams(location.search)
  const [, place, name] = ${CALLBACK_PATTERN}.exec(query.get('fun') ?? '') ?? []
  if (!name) return
  const target = place === 'top' ? window.top : window.parent
  const callback = target[name]
  if (typeof callback !== 'function') return
  const result = {}
  for (const [key, value] of query) {
    if (['', '__proto__', 'prototype', 'constructor'].includes(key)) continue
    result[key] = value.replace(/[><'"{}]/g, '')
  }
  callback.call(target, result)
})()
</script></body>
</html>
`
