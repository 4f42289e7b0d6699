/**
 * The bridge script: it runs in every frame of a main window, before the frame's own scripts and out of their reach.
 * It only decides what a frame is offered; the main process checks each message again by its sender.
 */
import { offerToFrame } from './offers.preload'

offerToFrame()
