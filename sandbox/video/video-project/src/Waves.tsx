import { asset, Clip, Layer } from 'lattice'
import { theme } from './theme'

export default function Waves() {
  return (
    <Layer style={{ background: theme.night }}>
      <Clip
        src={asset('waves.mp4')}
        volume={0.6}
        style={{
          position: 'absolute',
          left: 320,
          top: 60,
          width: 640,
          height: 360,
          borderRadius: 12,
        }}
      />
      <p
        style={{
          position: 'absolute',
          left: 0,
          right: 0,
          top: 470,
          textAlign: 'center',
          fontSize: 48,
          color: theme.ink,
        }}
      >
        听，海浪在说早安
      </p>
    </Layer>
  )
}
