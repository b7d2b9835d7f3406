/** Null when the user picks none. */
export function pickMidiFile(): Promise<File | null> {
  const input = document.createElement("input");
  input.type = "file";
  input.accept = ".mid,.midi,audio/midi,audio/mid";
  return new Promise((resolve) => {
    input.addEventListener("change", () => resolve(input.files?.[0] ?? null));
    // Without this, a dismissed dialog would leave the promise pending for good, and importMidi
    // waiting with it.
    input.addEventListener("cancel", () => resolve(null));
    input.click();
  });
}
