import { createBindingStack } from "./bindingStack.ts";

/** Like a port, for what may well be missing. */
export interface CurrentValue<Value> {
  current(): Value | null;
  bind(value: Value): () => void;
  reset(): void;
}

export function createCurrentValue<Value>(): CurrentValue<Value> {
  const bindings = createBindingStack<Value>();
  return {
    current: () => bindings.entries().at(-1)?.value ?? null,
    bind: bindings.push,
    reset: bindings.clear,
  };
}
