/** The small icons of the text controls that the icon set lacks. */
type InlineIcon = 'font' | 'align-left' | 'align-center' | 'align-right' | 'more'

const BARS = { 'align-left': 2.5, 'align-center': 5, 'align-right': 7.5 }

export function VideoInlineIcon({ kind }: { kind: InlineIcon }) {
  const size = kind in BARS ? 24 : 16
  return (
    <svg width={16} height={16} viewBox={`0 0 ${size} ${size}`} fill="currentColor" aria-hidden>
      {kind === 'font' && (
        <path d="M2.5 2.5h11v3h-1.2l-.3-1.5H8.8v8.2l1.4.3v1H5.8v-1l1.4-.3V4H4l-.3 1.5H2.5z" />
      )}
      {kind === 'more' && [3, 8, 13].map(x => <circle key={x} cx={x} cy={8} r={1.25} />)}
      {kind in BARS && (
        <>
          <rect x={2.5} y={4} width={19} height={2} rx={1} />
          <rect x={BARS[kind as keyof typeof BARS]} y={11} width={14} height={2} rx={1} />
          <rect x={2.5} y={18} width={19} height={2} rx={1} />
        </>
      )}
    </svg>
  )
}
