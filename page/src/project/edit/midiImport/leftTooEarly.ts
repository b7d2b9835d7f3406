/** Of an import: whoever comes back to the project would look for the files in vain. */
export const leftTooEarly = (files: readonly { readonly name: string }[]): string =>
  files.length > 1
    ? `None of the ${files.length} files was imported: their project was left before that was done.`
    : `“${files[0]?.name}” wasn't imported: its project was left before that was done.`;
