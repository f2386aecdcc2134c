export const rights = {
  upload: 70101,
  remove: 70103,
  addDirectory: 70105,
  move: 70108,
  /** To see what all users have deleted. */
  recycle: 70109,
  mail: 70110,
  distribute: 70113,
  addToCompany: 70114,
}

/** Where the library's lists begin, by the numbers that the server knows. */
export const boxes = {
  recent: { value: 0, name: 'file.recent_files' },
  company: { value: 1, name: 'file.company_directory' },
  own: { value: 2, name: 'file.self_created_directory' },
  shared: { value: 3, name: 'file.shared_directory' },
  inbox: { value: 4, name: 'mail.inbox' },
  quick: { value: 5, name: 'file.quickbox' },
  trash: { value: 6, name: 'file.trash_can' },
  recycleBin: { value: 7, name: 'file.recycle_bin' },
}
