/** Joins class values to one attribute; of two conflicting utility classes the last one stays. */
import { type ClassValue, clsx } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

// Without this the semantic sizes would pass for text colours and push a real colour out.
const SEMANTIC_SIZES = ['ui-title', 'ui-heading', 'ui-body', 'ui-control', 'ui-meta', 'ui-badge']

const mergeUtilities = extendTailwindMerge({
  extend: { classGroups: { 'font-size': [{ text: SEMANTIC_SIZES }] } },
})

export const cn = (...values: ClassValue[]): string => mergeUtilities(clsx(values))
