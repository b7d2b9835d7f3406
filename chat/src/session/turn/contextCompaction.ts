/** The service condenses a conversation that has grown too long: what the session knows of that. */
export class ContextCompaction {
  #isExpected = false;
  #isSignalled = false;
  #needsReload = false;

  /** Whether a request that has no reply yet waits for it. */
  get isUnderWay(): boolean {
    return this.#isExpected || this.#isSignalled;
  }
  /** The service's copy is to replace the one shown, once the turn has ended. */
  get needsReload(): boolean {
    return this.#needsReload;
  }

  /** By the conversation's length, as a turn begins. */
  beginTurn(isExpected: boolean): void {
    this.#isExpected = isExpected;
    this.#needsReload = isExpected;
  }
  beginRequest(): void {
    this.#isSignalled = false;
  }
  /** The service says so in its reply. */
  signal(): void {
    this.#isSignalled = true;
    this.#needsReload = true;
  }
  endReply(): void {
    this.#isExpected = false;
  }
  beginReload(): void {
    this.#isSignalled = false;
    this.#needsReload = false;
  }
}
