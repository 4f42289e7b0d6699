/** The library that makes a window's buttons small. No buttons are drawn here; it knows only whether the view exists. */
import { windowOf } from '../../window-handles.ts'

export const orvo_prepare_window_buttons_small = () => true

export const orvo_set_window_buttons_small = (view: bigint) => windowOf(view) !== undefined
