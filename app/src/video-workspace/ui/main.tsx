/** The editor page: waits for its host, then shows the session that the host gives it. */
import './styles/tokens.css'
import './styles/reference.css'
import { StyledEngineProvider, ThemeProvider } from '@mui/material/styles'
import { useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { useGlobalModalObscured } from './components/modal-layer'
import { Button } from './design-system'
import { createLdsMuiTheme } from './design-system/theme'
import { useUiText } from './lib/ui-text'
import type { SessionBinding } from './video/host'
import { VideoWorkspace } from './video/workspace-view'
import './styles/workspace.css'

/** "light" and "dark" stand; anything else follows the system as it is now. */
export function applyThemePreference(preference: string) {
  const isSystemDark = () => matchMedia('(prefers-color-scheme: dark)').matches
  const isFixed = preference === 'light' || preference === 'dark'
  const theme = isFixed ? preference : isSystemDark() ? 'dark' : 'light'
  const root = document.documentElement
  root.classList.toggle('dark', theme === 'dark')
  root.classList.toggle('light', theme === 'light')
  root.dataset.themePreference = preference
  root.dataset.theme = theme
}

function Page() {
  const text = useUiText()
  const [attempt, setAttempt] = useState(0)
  const { binding, failure, change } = useBinding(attempt)
  const isObscured = useGlobalModalObscured()
  const theme = binding?.theme
  const muiTheme = useMemo(() => theme && createLdsMuiTheme(theme), [theme])
  useLayoutEffect(() => {
    if (theme) applyThemePreference(theme)
  }, [theme])

  if (failure)
    return (
      <div className="video-opening" role="alert">
        <h1>{text('工作台暂时无法打开')}</h1>
        <p>{failure}</p>
        <Button variant="video-primary" onClick={() => setAttempt(attempt + 1)}>
          {text('重新加载')}
        </Button>
      </div>
    )
  if (!binding || !muiTheme)
    return (
      <div className="video-opening" role="status">
        {text('正在打开视频工程…')}
      </div>
    )
  return (
    <ThemeProvider theme={muiTheme}>
      <VideoWorkspace
        sessionId={binding.sessionId}
        transferMode={binding.transferMode}
        suspended={!binding.visible || isObscured}
        theme={binding.theme}
        onThemeChange={theme => change({ theme })}
      />
    </ThemeProvider>
  )
}

/** What the host gives this page, kept current by its events; each attempt begins anew. */
function useBinding(attempt: number) {
  const [result, setResult] = useState<{
    attempt: number
    binding?: SessionBinding
    failure?: string
  }>({ attempt })
  const change = (changes: Partial<SessionBinding>) =>
    setResult(now => (now.binding ? { ...now, binding: { ...now.binding, ...changes } } : now))

  // biome-ignore lint/correctness/useExhaustiveDependencies: `change` only calls a setter.
  useEffect(() => {
    const host = window.orvoVideoHost
    let isCurrent = true
    const settle = (outcome: { binding?: SessionBinding; failure?: string }) => {
      if (isCurrent) setResult({ attempt, ...outcome })
    }
    if (!host) return settle({ failure: '请从本机任务中的工程卡片打开流光视频编辑器' })
    const ends = [
      host.onTheme(theme => change({ theme })),
      host.onVisibility(visible => change({ visible })),
    ]
    host.initialize().then(
      binding => settle({ binding }),
      error => settle({ failure: error instanceof Error ? error.message : String(error) }),
    )
    return () => {
      isCurrent = false
      for (const end of ends) end()
    }
  }, [attempt])

  return { ...(result.attempt === attempt ? result : {}), change }
}

// The component library's rules come first, so that the page's own win by their order.
createRoot(document.getElementById('root')!).render(
  <StyledEngineProvider injectFirst>
    <Page />
  </StyledEngineProvider>,
)
