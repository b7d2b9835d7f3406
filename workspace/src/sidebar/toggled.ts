/** For a state setter: puts the id into the set, or takes it out. */
export const toggled =
  (id: string) =>
  (before: ReadonlySet<string>): ReadonlySet<string> =>
    before.has(id) ? new Set([...before].filter((each) => each !== id)) : new Set([...before, id]);
