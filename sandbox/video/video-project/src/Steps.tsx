import { theme } from './theme'

export interface Step {
  id: string
  title: string
}

export function Steps({ steps }: { steps: Step[] }) {
  return (
    <ol style={{ margin: 0, padding: 0, listStyle: 'none' }}>
      {steps.map(step => (
        <li key={step.id} style={{ marginBottom: 18 }}>
          <span style={{ fontSize: 30, color: theme.ink }}>{step.title}</span>
        </li>
      ))}
    </ol>
  )
}
