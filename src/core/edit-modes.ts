/** How a save tells the server what has become of each record. */
export const editModes = {
  /** Of a record, or a row of one. */
  unchanged: -1,
  /** Of what only hangs on a record: its folders, those who share it, the columns that are looked at. */
  asBefore: 0,
  added: 1,
  changed: 2,
  removed: 3,
  /** By hand, whatever is left. */
  completed: 4,
  reopened: 5,
  /** Of a picture that belongs to a product: bills only ask for that. */
  pictureRemoved: 5,
  pictureChanged: 6,
} as const
