/**
 * Turns a title or path into the name of a bundle file, and holds the wording and endings for the
 * save dialog.
 */
export const PROJECT_BUNDLE_EXTENSION = ".corbundle";
/** Of bundles that older versions wrote. */
export const LEGACY_PROJECT_BUNDLE_EXTENSION = ".ravobundle";
export const PROJECT_BUNDLE_FILTER_NAME = "Corvane Project Bundle";
export const PROJECT_BUNDLE_SAVE_EXTENSIONS = ["corbundle", "zip"];

export function withProjectBundleExtension(fileName: string, fallback = "project"): string {
  // Either separator is understood: "a\b/Song" gives "Song.corbundle". A blank name gives way to
  // the fallback.
  const name = (fileName.trim() || fallback).replaceAll("\\", "/").split("/").at(-1)!;
  const isBundle = [PROJECT_BUNDLE_EXTENSION, LEGACY_PROJECT_BUNDLE_EXTENSION].some((extension) =>
    name.toLowerCase().endsWith(extension),
  );
  return isBundle ? name : name + PROJECT_BUNDLE_EXTENSION;
}
