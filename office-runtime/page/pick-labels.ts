/** The editors' own texts exist in English and in Chinese. */
export function pickLabels<Labels>(locale: string, all: { en: Labels; zh: NoInfer<Labels> }) {
  return locale.toLowerCase().startsWith('zh') ? all.zh : all.en
}
