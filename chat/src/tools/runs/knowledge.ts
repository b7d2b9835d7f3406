interface Known<Value> {
  readonly answerId: string | undefined;
  /** To the answer that has looked it up: its calls were all written before the result was there. */
  readonly before: Value | undefined;
  /** To all later answers. */
  readonly after: Value | undefined;
}

/** What the agent knows of things that others can change meanwhile. */
export class Knowledge<Value> {
  readonly #known = new Map<string, Known<Value>>();

  /** What the answer was written with. */
  get(key: string, answerId: string): Value | undefined {
    const known = this.#known.get(key);
    return known?.answerId === answerId ? known?.before : known?.after;
  }

  /** After something has been told to the model. */
  told(key: string, answerId: string, after: Value | undefined): void {
    this.#known.set(key, { answerId, before: this.get(key, answerId), after });
  }

  /** After an edit of the agent's own, which its answer reckons with: `change` makes what it knows of what it knew. */
  edited(key: string, change: (known: Value | undefined) => Value | undefined): void {
    const { answerId, before, after } = this.#known.get(key) ?? {};
    this.#known.set(key, { answerId, before: change(before), after: change(after) });
  }
}
