/** Fired when records have gone on in their approvals, by what the approval service knows them. */
export class ApprovalsChanged {
  constructor(readonly ids: ReadonlyMap<number, readonly number[]>) {}
}
