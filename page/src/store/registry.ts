import { createBindingStack } from "./bindingStack.ts";

export interface Registry<Value> {
  add(value: Value): () => void;
  /** As it is now, in the order in which the values came. */
  snapshot(): readonly Value[];
  reset(): void;
}

export function createRegistry<Value>(): Registry<Value> {
  const values = createBindingStack<Value>();
  return {
    add: values.push,
    snapshot: () => Object.freeze(values.entries().map(({ value }) => value)),
    reset: values.clear,
  };
}
