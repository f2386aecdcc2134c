/** Opens the people whom a customer is shared with. */
export class CustomerShareRouteArgs {
  constructor(
    readonly customerId: number,
    readonly name: string,
    /** Hears that others may see him now. */
    readonly onSaved: () => void,
  ) {}
}
