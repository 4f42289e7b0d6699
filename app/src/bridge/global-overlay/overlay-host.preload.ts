/** All that the overlay's page gets: a sign that the client shows it. Its opener does everything else. */
import { contextBridge } from 'electron'
import { tellTextClicks } from '../../window/text-clicks.preload'

contextBridge.exposeInMainWorld('orvoGlobalOverlayHost', { apiVersion: 1 })
tellTextClicks()
