import { asset, curves, Layer, Picture, ramp, Sound, useFrame } from 'lattice'
import { type Step, Steps } from './Steps'
import { theme } from './theme'

const steps: Step[] = [
  { id: 'wake', title: '六点起床，拉开窗帘' },
  { id: 'tea', title: '泡一壶热茶' },
  { id: 'walk', title: '沿着海边慢慢走' },
]

export default function Morning() {
  const frame = useFrame()
  const sunY = ramp(frame, [0, 30], [260, 0], { curve: curves.out })
  return (
    <Layer style={{ background: theme.night }}>
      <Picture
        src={asset('sunrise.jpg')}
        style={{ position: 'absolute', width: 1280, height: 720, objectFit: 'cover' }}
      />
      <div
        style={{
          position: 'absolute',
          right: 160,
          top: 120,
          width: 180,
          height: 180,
          borderRadius: 90,
          background: theme.accent,
          transform: `translateY(${sunY}px)`,
        }}
      />
      <h1
        style={{
          position: 'absolute',
          left: 96,
          top: 88,
          margin: 0,
          fontSize: 84,
          color: '#ffffff',
        }}
      >
        清晨的海边
      </h1>
      <div style={{ position: 'absolute', left: 100, top: 260 }}>
        <Steps steps={steps} />
      </div>
      <Sound
        src={asset('music.m4a')}
        volume={now => ramp(now, [0, 15, 60, 89], [0, 0.8, 0.8, 0])}
      />
    </Layer>
  )
}
