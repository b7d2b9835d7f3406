interface ScriptLineChanges {
  /** Lines are counted from 0. */
  readonly remove?: Iterable<number>;
  readonly replace?: ReadonlyMap<number, string>;
}

export interface RewrittenScript {
  readonly source: string;
  /** Where each line that was kept has gone. */
  readonly lineMap: ReadonlyMap<number, number>;
}

/** Changes single lines of a text, and keeps the line ends as they are. */
export function rewriteScriptLines(
  source: string,
  { remove = [], replace = new Map() }: ScriptLineChanges,
): RewrittenScript {
  const removed = new Set(remove);
  // The lines stand at the even places, and the line ends between them.
  const parts = source.split(/(\r?\n)/);
  const lastLine = (parts.length - 1) / 2;
  const written: string[] = [];
  const lineMap = new Map<number, number>();
  for (let line = 0; line <= lastLine; line++) {
    if (removed.has(line)) {
      // The last line has no end of its own: the one before it would be left over.
      if (line === lastLine) written.pop();
      continue;
    }
    lineMap.set(line, lineMap.size);
    written.push(replace.get(line) ?? parts[line * 2]!);
    if (line < lastLine) written.push(parts[line * 2 + 1]!);
  }
  return { source: written.join(""), lineMap };
}
