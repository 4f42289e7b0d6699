/** What the workspace tells the floating ball about the account. */

const action = (actionKey, experienceMode, windowMode = 'small') => ({
  actionKey,
  experienceMode,
  windowMode,
  autoSend: false,
  query: '',
  model: '',
  mode: 'standard',
  effortLevel: 'low',
})

sample.ballContextOf = ({ uid }) => ({
  userId: uid,
  cloudAvailable: true,
  defaultEnabled: true,
  defaultScreenshotPrompt: true,
  importActions: [
    action('invoke_client_small', 'quick_answer'),
    action('invoke_client_big', 'work', 'large'),
    action('extract_text_from_image', 'quick_answer'),
    action('translate_image_content', 'quick_answer'),
    action('image_zento_work_query', 'work'),
  ],
})
