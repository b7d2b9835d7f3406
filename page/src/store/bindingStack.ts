interface BindingEntry<Value> {
  readonly value: Value;
}

interface BindingStack<Value> {
  /** Answers the operation that takes away this very entry, wherever it then stands. */
  push(value: Value): () => void;
  /** The newest comes last, and is the one in force. */
  entries(): readonly BindingEntry<Value>[];
  clear(): void;
}

export function createBindingStack<Value>(): BindingStack<Value> {
  let entries: readonly BindingEntry<Value>[] = [];
  return {
    push(value) {
      const entry = { value };
      entries = [...entries, entry];
      return () => {
        entries = entries.filter((each) => each !== entry);
      };
    },
    entries: () => entries,
    clear() {
      entries = [];
    },
  };
}
