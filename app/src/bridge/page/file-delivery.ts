/** How the bridge script's receivers hand files to the page's `onDesktopFilesDrop`. */

export interface DeliveredFile {
  bytes: ArrayBuffer | Uint8Array<ArrayBuffer>
  name: string
  type: string
  /** Set by `onFileCreated`, never by a receiver itself. */
  localPath?: string
  /** The preview of a chat export. */
  wechatForwardedContent?: object
}

/** Reaches the page unchanged. */
export interface DeliveryParams {
  actionKey?: string
  [name: string]: unknown
}

export interface PageFileDelivery {
  isReady(): boolean
  supportsDirectPayload(): boolean
  supportsSkills(): boolean
  supportsTransmissionParams(): boolean
  /** Resolves once the page's callback has finished. Rejects when that fails, or the page lacks a capability. */
  deliver(records: DeliveredFile[], params: DeliveryParams): Promise<void>
}

/** What a receiver is started with. */
export interface FileIntake {
  delivery: PageFileDelivery
  /** To be called for every record before it is delivered: grants the page that one file. */
  onFileCreated(record: DeliveredFile, filePath: string): void
}
