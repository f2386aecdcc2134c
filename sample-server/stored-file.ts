export interface StoredFile {
  guid: string
  kind: string
  name: string
  type: string
  content: Buffer
  /** What the app said of it when it sent it. */
  note?: string
}
