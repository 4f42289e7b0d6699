/** Menus and tray icons as data; a test clicks an item with `item.click()` or emits the tray's events. */
import type { MenuItemConstructorOptions, NativeImage, Point } from 'electron'
import { createEvent, guarded, ShellClass, tell } from '../shell-object.ts'
import { person } from './person.ts'
import { cursor } from './screen.ts'

export interface ShownMenu {
  kind: 'menu'
  items: MenuItem[]
  at: Point
}

export class MenuItem {
  declare readonly submenu?: Menu
  declare readonly id?: string
  declare readonly type: NonNullable<MenuItemConstructorOptions['type']>
  declare readonly label: string
  declare enabled: boolean
  declare visible: boolean
  declare checked: boolean
  readonly click: (event?: object, window?: unknown) => void

  constructor({ submenu, click, ...options }: MenuItemConstructorOptions) {
    const type = submenu ? 'submenu' : 'normal'
    Object.assign(this, { type, label: '', enabled: true, visible: true, checked: false }, options)
    if (submenu)
      this.submenu = submenu instanceof Menu ? submenu : Menu.buildFromTemplate(submenu as [])
    this.click = (event = createEvent(), window = undefined) => {
      if (options.type === 'checkbox') this.checked = !this.checked
      click?.(this as never, window as never, event as never)
    }
  }
}

export class Menu extends ShellClass {
  static ofApplication: Menu | null = null
  static setApplicationMenu(menu: Menu | null) {
    Menu.ofApplication = menu
  }

  static buildFromTemplate(template: (MenuItemConstructorOptions | MenuItem)[]): Menu {
    const menu = new Menu()
    menu.items = template.map(item =>
      item instanceof MenuItem ? item : new MenuItem(item as MenuItemConstructorOptions),
    )
    return menu
  }

  items: MenuItem[] = []

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id)
      if (found) return found
    }
    return null
  }

  popup() {
    tell(this, 'menu-will-show')
    const question: ShownMenu = { kind: 'menu', items: this.items, at: { ...cursor } }
    void person.ask?.(question).then(({ item }) => {
      if (item !== undefined) guarded(() => this.items[item]!.click())
    })
  }
}

export class Tray extends ShellClass {
  /** For tests: the icons in the notification area now. */
  static readonly all = new Set<Tray>()

  image: NativeImage | string
  menu: Menu | null = null
  /** For tests: the last one that popped up. */
  shownMenu: Menu | null = null
  toolTip = ''

  constructor(image: NativeImage | string) {
    super()
    this.image = image
    Tray.all.add(this)
  }

  setImage(image: NativeImage | string) {
    this.image = image
  }

  setToolTip(text: string) {
    this.toolTip = text
  }

  setContextMenu(menu: Menu | null) {
    this.menu = menu
  }

  popUpContextMenu(menu = this.menu) {
    this.shownMenu = menu
    menu?.popup()
  }

  destroy() {
    Tray.all.delete(this)
  }

  isDestroyed() {
    return !Tray.all.has(this)
  }
}
