/** Which way an arrow key moves a handle, and how far, as a share of its range; nothing for other keys. */
export function keyStep({
  key,
  shiftKey,
}: {
  readonly key: string;
  readonly shiftKey: boolean;
}): { readonly axis: "x" | "y"; readonly by: number } | undefined {
  const by = shiftKey ? 0.01 : 0.04;
  switch (key) {
    case "ArrowRight":
      return { axis: "x", by };
    case "ArrowLeft":
      return { axis: "x", by: -by };
    case "ArrowUp":
      return { axis: "y", by };
    case "ArrowDown":
      return { axis: "y", by: -by };
    default:
      return undefined;
  }
}
