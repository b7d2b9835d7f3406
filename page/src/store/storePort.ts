import { createBindingStack } from "./bindingStack.ts";

/** A place that is filled late, by the module that has what belongs there: so modules meet without importing each other. */
export interface StorePort<Value> {
  read(): Value;
  /** The newest binding counts, until the operation that this answers takes it away. */
  bind(value: Value): () => void;
  reset(): void;
}

/** `defineStorePort<TransportPort>("transport", "page/agentStore")`: its name, and the module that binds it. */
export function defineStorePort<Value>(name: string, bindingModule: string): StorePort<Value> {
  const bindings = createBindingStack<Value>();
  return {
    read() {
      const newest = bindings.entries().at(-1);
      if (!newest) throw new Error(`Port "${name}" is not bound. ${bindingModule} binds it.`);
      return newest.value;
    },
    bind: bindings.push,
    reset: bindings.clear,
  };
}
