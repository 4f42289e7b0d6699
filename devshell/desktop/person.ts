/** Somebody in front of the screen, if there is one: viewer/ fills it in. Under a test nobody is there. */

/** Empty when the person has closed the dialog or menu. */
export interface Answer {
  /** The label of a message box's button. */
  button?: string
  checkboxChecked?: boolean
  /** Chosen in an open dialog; a save dialog takes the first. */
  paths?: string[]
  /** The place of the chosen item in its menu. */
  item?: number
}

export const person: {
  /** An abort of the signal takes the question back. */
  ask?(
    question: { kind: string; message?: string; detail?: string },
    signal?: AbortSignal,
  ): Promise<Answer>
  /** Blocks the process until the person has answered. */
  askSync?(question: { kind: string; message?: string; detail?: string }): Answer
} = {}
