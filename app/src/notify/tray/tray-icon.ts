/** The pictures of the tray icon, as each system wants them. */
import path from 'node:path'
import type { NativeImage } from 'electron'
import { APPLICATION_FOLDER } from '../../foundation/application'

const ICON_FOLDER = path.join(APPLICATION_FOLDER, 'build')

export const DEFAULT_ICON_PATH = path.join(ICON_FOLDER, 'tray-icon-32.png')
export const MACOS_TRAY_ICON_PATH = path.join(ICON_FOLDER, 'tray-mac.png')
export const WINDOWS_TRAY_ICON_SPECS = [
  { size: 16, scaleFactor: 1 },
  { size: 20, scaleFactor: 1.25 },
  { size: 24, scaleFactor: 1.5 },
  { size: 32, scaleFactor: 2 },
]

type ImageService = Pick<typeof import('electron').nativeImage, 'createEmpty' | 'createFromPath'>

export interface TrayIconOptions {
  iconPath?: string
  platform?: NodeJS.Platform
}

export function createTrayIcon(
  images: ImageService,
  { iconPath = DEFAULT_ICON_PATH, platform = process.platform }: TrayIconOptions = {},
): NativeImage {
  if (iconPath === DEFAULT_ICON_PATH && platform === 'win32') return createWindowsTrayIcon(images)
  if (iconPath === DEFAULT_ICON_PATH && platform === 'darwin') {
    const mask = readImage(images, MACOS_TRAY_ICON_PATH)
    mask.setTemplateImage(true) // the system tints it for light and dark menu bars
    return mask
  }
  return readImage(images, iconPath).resize({ width: 16, height: 16 })
}

/** One picture for each usual scale of the screen, none of them blurred by scaling. */
function createWindowsTrayIcon(images: ImageService): NativeImage {
  const icon = images.createEmpty()
  for (const { size, scaleFactor } of WINDOWS_TRAY_ICON_SPECS) {
    const picture = readImage(images, path.join(ICON_FOLDER, `tray-icon-${size}.png`))
    icon.addRepresentation({ scaleFactor, width: size, height: size, buffer: picture.toPNG() })
  }
  return icon
}

/** Electron gives an empty picture for a file that it cannot read, and the icon would be invisible. */
function readImage(images: ImageService, file: string): NativeImage {
  const image = images.createFromPath(file)
  if (image.isEmpty()) throw new Error(`tray icon is missing or invalid: ${file}`)
  return image
}
