const SYSTEM_EXCLUSIVE = 0xf0;
const END_OF_EXCLUSIVE = 0xf7;
const FIRST_REAL_TIME = 0xf8;

/** Cuts what a device has sent in one go into whole messages. What is left unfinished at the end is dropped. */
export function parseMidiMessages(bytes: Iterable<number>): readonly Uint8Array[] {
  const messages: Uint8Array[] = [];
  let pending: number[] = [];
  /** Devices leave out a status byte that says the same as the one before. */
  let runningStatus: number | null = null;
  for (const byte of bytes) {
    if (byte >= FIRST_REAL_TIME) {
      // The clock ticks in the middle of other messages.
      messages.push(Uint8Array.of(byte));
      continue;
    }
    if (byte >= 0x80) {
      const endsExclusive = byte === END_OF_EXCLUSIVE && pending[0] === SYSTEM_EXCLUSIVE;
      pending = endsExclusive ? [...pending, byte] : [byte];
      runningStatus = byte < SYSTEM_EXCLUSIVE ? byte : null;
    } else if (pending.length > 0) {
      pending.push(byte);
    } else if (runningStatus !== null) {
      pending = [runningStatus, byte];
    } else {
      continue;
    }
    if (!isWhole(pending)) continue;
    messages.push(Uint8Array.from(pending));
    pending = [];
  }
  return messages;
}

function isWhole(message: readonly number[]): boolean {
  const status = message[0]!;
  if (status === SYSTEM_EXCLUSIVE) return message.at(-1) === END_OF_EXCLUSIVE;
  return message.length === 1 + midiDataByteCount(status);
}

/** How many bytes follow a status byte. */
export function midiDataByteCount(status: number): number {
  if (status >= 0xf0) return status === 0xf2 ? 2 : status === 0xf1 || status === 0xf3 ? 1 : 0;
  return status >= 0xc0 && status < 0xe0 ? 1 : 2;
}
