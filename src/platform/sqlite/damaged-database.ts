/** The file of a database was damaged, and is removed. */
export class DamagedDatabase extends Error {
  override name = 'DamagedDatabase'
}
