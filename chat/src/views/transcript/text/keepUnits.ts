interface TextTree {
  readonly type: string;
  readonly tagName?: string;
  readonly children?: readonly TextTree[];
  value?: string;
}

const SPACE_BEFORE_UNIT = /(?<=\d) (?=(?:dB|LU|k?Hz|m?s\b|BPM|%))/g;

/** Keeps "−3.0 dB" in one line, also in a narrow table. In code every character stays, as it may be copied. */
export const keepUnits = () => keepUnitsIn;

function keepUnitsIn(tree: TextTree): void {
  if (tree.type === "text") tree.value = tree.value?.replace(SPACE_BEFORE_UNIT, "\u00a0");
  if (tree.tagName !== "code") tree.children?.forEach(keepUnitsIn);
}
