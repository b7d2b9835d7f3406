// MIDI files byte by byte, as other programs write them.

/** The tick at which it happens, then the bytes that follow the delta time. */
type TimedBytes = [ticks: number, ...bytes: number[]];

/**
 * `trackCount` can be set apart from `tracks`, to write a header that disagrees with what follows.
 */
export function midiBytes(tracks: number[][], { format = 1, division = 480, trackCount = tracks.length } = {}) {
  const header = [...twoBytes(format), ...twoBytes(trackCount), ...twoBytes(division)];
  return Uint8Array.from([...chunk("MThd", header), ...tracks.flatMap((data) => chunk("MTrk", data))]);
}

/**
 * `length` may differ from the real size of the data, for chunks that are cut short or overrun.
 */
export function chunk(id: string, data: number[], length = data.length): number[] {
  return [...letters(id), ...twoBytes(length >>> 16), ...twoBytes(length & 0xffff), ...data];
}

/** Events in any order, with running status wherever it is allowed. */
export function track(...events: TimedBytes[]): number[] {
  let reached = 0;
  let status = 0;
  const data: number[] = [];
  for (const [ticks, first = 0, ...rest] of events.toSorted((one, other) => one[0] - other[0])) {
    // An event with the status of the one before leaves that byte out, and times are written as
    // distances.
    data.push(...variableLength(ticks - reached), ...(first === status ? rest : [first, ...rest]));
    reached = ticks;
    // Statuses from 0xf0 up, such as meta events, end running status, so the next event writes its
    // own in full.
    status = first < 0xf0 ? first : 0;
  }
  return [...data, 0, 0xff, 0x2f, 0];
}

/**
 * Ends with a note-on of velocity 0, which keeps the status unchanged. Channels count from 1.
 */
export function note(start: number, length: number, pitch: number, velocity = 100, channel = 1): TimedBytes[] {
  const status = 0x90 + channel - 1;
  return [
    [start, status, pitch, velocity],
    [start + length, status, pitch, 0],
  ];
}

/**
 * Bytes can be given directly, for names that aren't UTF-8.
 */
export function trackName(name: string | number[]): TimedBytes {
  const text = typeof name === "string" ? [...new TextEncoder().encode(name)] : name;
  return [0, 0xff, 0x03, ...variableLength(text.length), ...text];
}

export function tempo(ticks: number, bpm: number): TimedBytes {
  // Microseconds per quarter note: 120 BPM gives 500,000, written as 07 A1 20.
  const microseconds = Math.round(60_000_000 / bpm);
  return [ticks, 0xff, 0x51, 3, microseconds >>> 16, ...twoBytes(microseconds & 0xffff)];
}

export function meter(ticks: number, numerator: number, denominator: number): TimedBytes {
  // The denominator is stored as a power of two: 8 becomes 3.
  return [ticks, 0xff, 0x58, 4, numerator, Math.log2(denominator), 24, 8];
}

export function program(number: number, channel = 1): TimedBytes {
  return [0, 0xc0 + channel - 1, number];
}

/**
 * Seven bits to a byte, with the high bit set on all but the last: 480 becomes 131, 96.
 */
function variableLength(value: number): number[] {
  const bytes = [value % 128];
  for (let rest = Math.floor(value / 128); rest > 0; rest = Math.floor(rest / 128)) bytes.unshift(128 + (rest % 128));
  return bytes;
}

function twoBytes(value: number): number[] {
  return [value >>> 8, value & 0xff];
}

export function letters(text: string): number[] {
  return Array.from(text, (letter) => letter.charCodeAt(0));
}
