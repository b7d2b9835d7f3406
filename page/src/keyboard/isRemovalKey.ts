/** Delete or Cut: nobody means a clip with them who has just pressed something else that can be chosen. */
export const isRemovalKey = ({ key, ctrlKey, metaKey }: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey">): boolean =>
  key === "Delete" || key === "Backspace" || ((ctrlKey || metaKey) && key.toLowerCase() === "x");
