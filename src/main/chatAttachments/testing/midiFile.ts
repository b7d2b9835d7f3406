/** A track for each name, with one note: C4 in the first, C#4 in the second and so on. */
export function midiFile(...names: string[]): Uint8Array {
  const tracks = names.map((name, index) => {
    const text = Array.from(name, (letter) => letter.charCodeAt(0));
    const note = [0, 0x90, 60 + (index % 60), 100, 96, 60 + (index % 60), 0];
    return [0, 0xff, 0x03, text.length, ...text, ...note, 0, 0xff, 0x2f, 0];
  });
  const header = [0, 1, names.length >> 8, names.length & 0xff, 0, 96];
  const chunk = (id: string, data: number[]) => [...Buffer.from(id), 0, 0, 0, data.length, ...data];
  return Uint8Array.from([...chunk("MThd", header), ...tracks.flatMap((track) => chunk("MTrk", track))]);
}
