/** One claim to what plays. It holds until a newer command takes it over, which may be in the middle of any wait. */
export class Turn {
  readonly #superseded = Promise.withResolvers<void>();
  #isCurrent = true;

  get isCurrent(): boolean {
    return this.#isCurrent;
  }

  end(): void {
    this.#isCurrent = false;
    this.#superseded.resolve();
  }

  /** Ends with the wait or with the turn: for waits that hold nothing which would have to be given back. */
  async wait(until: Promise<unknown> | null | undefined): Promise<void> {
    if (until) await Promise.race([until, this.#superseded.promise]);
  }
}
