/** The modules that scripts/pdf-worker.ts generates. */

declare module 'pdf:worker-text' {
  const text: string
  export default text
}

/** The worker of pdf.js, as far as the editor reaches into it. */
declare module 'pdf:worker-internals' {
  export interface Xref {
    trailer: Dict
    fetchIfRef(value: unknown): unknown
    getNewTemporaryRef(): object
  }
  /** The objects that a save appends, by their references. */
  export interface Changes {
    get(ref: object): { data: Dict; needAppearances?: boolean } | undefined
    put(ref: object, change: { data: object; needAppearances?: boolean }): void
  }
  export type Storage = Map<string, { value?: unknown; annotationType?: number }>

  export class Dict {
    constructor(xref: Xref)
    has(key: string): boolean
    get(key: string): unknown
    /** With the objects that its references lead to. */
    getArray(key: string): unknown
    getRaw(key: string): object
    clone(): Dict
    set(key: string, value: unknown): void
    delete(key: string): void
  }
  export function stringToPDFString(text: string): string
  export interface XmlNode {
    nodeName: string
    children: XmlNode[]
  }
  export const Name: { get(name: string): object }
  export const Stream: new (bytes: Uint8Array, start: number, length: number, dict: Dict) => object
  export const StringStream: new (text: string, dict: Dict) => object

  export class WidgetAnnotation {
    ref: object | null
    width: number
    height: number
    rotation: number
    data: {
      id: string
      fieldType: string | null
      fieldValue: unknown
      password: boolean
      /** Whether the file holds the value a second time, where a save can't change it. */
      hasFixedCopy: boolean
      combo?: boolean
      multiLine?: boolean
      textAlignment?: number | null
      options?: { exportValue: string; displayValue: string }[]
      defaultAppearanceData: { fontSize: number; fontColor: ArrayLike<number> }
    }
    /** The constructor calls it. */
    setDefaultAppearance(params: { annotationGlobals: { acroForm: Dict } }): void
    getBorderAndBackgroundAppearances(storage: Storage): string
    amendSavedDict(storage: Storage, field: Dict): void
    /** The value is a text, several or a name. */
    setValue(dict: Dict, value: { name?: string }, xref: Xref, changes: Changes): Dict | null
    save(
      evaluator: { xref: Xref },
      task: unknown,
      storage: Storage,
      changes: Changes,
    ): Promise<void>
  }
  export class TextWidgetAnnotation extends WidgetAnnotation {}
  export class ChoiceWidgetAnnotation extends WidgetAnnotation {
    _getAppearance(
      evaluator: unknown,
      task: unknown,
      intent: number,
      storage: Storage,
    ): Promise<string | null>
  }

  export class FreeTextAnnotation {
    data: { titleObj?: { str: string } }
    mustBeViewed(storage: Storage, isEditing: boolean): boolean
    static createNewAnnotation(
      xref: Xref,
      note: {
        value: string
        lines: string[]
        rect: number[]
        rotation: number
        oldAnnotation?: Dict
      },
      changes: Changes,
      options: unknown,
    ): Promise<{ ref: object }>
  }
}
