/** Argument of the in-app web page "/web": an absolute address and a translated title. */
export class WebPageArgs {
  constructor(
    readonly address: string,
    readonly title: string,
  ) {}
}
