/** The kit as the editor page loads it, with its style rules. Other controls are imported from their own modules. */
/// <reference path="../css.d.ts" />
import '../styles/index.css'

export { Dialog } from '../components/dialog'
export { Menu, MenuItem } from '../components/menu'
export { Button, IconButton } from './button'
export { Icon } from './icon'
export { Slider } from './slider'
export { Tab, Tabs } from './tabs'
export * from './video'
