/** What a sample is called that the user has brought along. */
export function sampleLabel(name: string, maxLength: number): string {
  return name.replace(/\s+/g, " ").trim().slice(0, maxLength).trim() || "Sample";
}
