import path from 'node:path'

/** Where the built client lies. Another folder inside the checkout lets two builds exist side by side. */
export const BUILD_FOLDER =
  process.env.ORVODESK_BUILD_FOLDER ?? path.join(import.meta.dirname, '..', 'dist')
