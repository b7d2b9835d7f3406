// How records cross between the page and the main process: JSON for what JSON can say, and behind it the bytes of
// buffers and long texts as they are. Both ends run this file, so it uses only what page and Node have in common.

interface Marked {
  $: string;
  of?: unknown;
}

const VIEWS: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
};

/**
 * The values of the last message that had any packed ones, in their order. Both ends of a channel keep them, so that the
 * next message only names those that it has, too: of a large song's plan, an edit changes one track.
 */
export interface PackedValues {
  last: readonly unknown[];
}

/** What goes behind the JSON. */
interface Parts {
  readonly bytes: Uint8Array[];
  /** Where each long text is among them: an answer names a clip's notes up to seven times. */
  readonly texts: Map<string, number>;
  readonly packed: unknown[];
  readonly lastPacked: readonly unknown[];
}

/** In JSON of some megabytes, a text takes ten times as long as by itself. */
const LONG_TEXT = 100;

/** Every note has one. */
const [ARROW, ESCAPED_ARROW] = ["→", "\\u2192"];

const encoder = new TextEncoder();
const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/** Written over again and again: a browser takes ten times as long for a long text when it has to find new memory for it. */
const room = new Uint8Array(1024 * 1024);

/** The bytes stay until the next text. */
function encodeForNow(text: string): Uint8Array {
  const { read, written } = encoder.encodeInto(text, room);
  return read === text.length ? room.subarray(0, written) : encoder.encode(text);
}

/**
 * With a single letter that takes more than a byte, a browser needs up to ten milliseconds for a text that it otherwise reads in
 * none. Few songs have others than the arrows, and looking for any takes longer.
 */
function encodeJson(json: string): Uint8Array {
  const text = json.replaceAll(ARROW, ESCAPED_ARROW);
  const bytes = encodeForNow(text);
  return bytes.length === text.length ? bytes : encodeForNow(text.replace(/[\x80-\uffff]/g, escapeLetter));
}

const escapeLetter = (letter: string): string => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`;

/** Buffers are copied whole, and only the part that a view shows. Functions and symbols are refused. */
export function encodeCopy(value: unknown, packed: PackedValues = { last: [] }): Uint8Array<ArrayBuffer> {
  const behind: Parts = { bytes: [], texts: new Map(), packed: [], lastPacked: packed.last };
  const plain = packValue(value, behind, 0);
  const parts = behind.bytes;
  const text = encodeJson(JSON.stringify([plain, parts.map((part) => part.byteLength)]));
  const bytes = new Uint8Array(parts.reduce((size, part) => size + part.byteLength, 4 + text.byteLength));
  new DataView(bytes.buffer).setUint32(0, text.byteLength);
  bytes.set(text, 4);
  let offset = 4 + text.byteLength;
  for (const part of parts) {
    bytes.set(part, offset);
    offset += part.byteLength;
  }
  if (behind.packed.length > 0) packed.last = behind.packed;
  return bytes;
}

export function decodeCopy(bytes: Uint8Array, packed: PackedValues = { last: [] }): unknown {
  const textLength = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength).getUint32(0);
  const [plain, lengths] = JSON.parse(decoder.decode(bytes.subarray(4, 4 + textLength)));
  let end = 4 + textLength;
  const buffers = (lengths as number[]).map((length) => {
    end += length;
    // The bytes may be a piece of a larger memory block, of which nothing else goes along.
    return new Uint8Array(bytes.subarray(end - length, end)).buffer;
  });
  const received: Received = { parts: buffers, packed: [], lastPacked: packed.last };
  const value = unpackValue(plain, received);
  if (received.packed.length > 0) packed.last = received.packed;
  return value;
}

// Anything deeper contains itself.
const DEEPEST = 2000;

/** Copies only the records that hold something JSON can't say: most are handed to JSON as they are. */
function packValue(value: unknown, parts: Parts, depth: number): unknown {
  if (typeof value === "string") return packText(value, parts);
  if (typeof value === "boolean" || value === null) return value;
  if (typeof value === "number") return isJsonNumber(value) ? value : { $: "number", of: numberText(value) };
  if (value === undefined) return { $: "undefined" };
  if (typeof value === "bigint") return { $: "bigint", of: String(value) };
  if (typeof value !== "object") throw new TypeError(`A ${typeof value} can't be sent.`);
  if (depth > DEEPEST) throw new TypeError("A record that contains itself can't be sent.");
  if (Array.isArray(value)) return packMembers(value, value.keys(), () => [...value], parts, depth);
  if (ArrayBuffer.isView(value)) {
    const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
    return { $: kindOf(value), of: parts.bytes.push(bytes) - 1 };
  }
  switch (kindOf(value)) {
    case "ArrayBuffer":
    case "SharedArrayBuffer":
      return { $: "ArrayBuffer", of: parts.bytes.push(new Uint8Array(value as ArrayBuffer)) - 1 };
    case "Date":
      return { $: "Date", of: packValue((value as Date).getTime(), parts, depth) };
    case "Map":
      return { $: "Map", of: packValue([...(value as Map<unknown, unknown>)], parts, depth + 1) };
    case "Set":
      return { $: "Set", of: packValue([...(value as Set<unknown>)], parts, depth + 1) };
    case "Error":
      return { $: "Error", of: [(value as Error).name, (value as Error).message] };
    // Somebody sends the value again and again, and has kept its JSON.
    case "PackedJson":
      return packJson(value as { readonly bytes: Uint8Array }, parts);
  }
  const record = value as Record<string, unknown>;
  // Without a prototype, a member named "__proto__" is a member like any other, and no `toJSON` speaks for the record.
  const copy = (): Record<string, unknown> => ({ __proto__: null, ...record }) as Record<string, unknown>;
  const packed = packMembers(record, Object.keys(record), copy, parts, depth);
  if ("$" in record) return { $: "record", of: Object.entries(packed) };
  return packed === record && typeof record.toJSON === "function" ? copy() : packed;
}

function packJson(value: { readonly bytes: Uint8Array }, { bytes, packed, lastPacked }: Parts): Marked {
  packed.push(value);
  const place = lastPacked.indexOf(value);
  return place < 0 ? { $: "json", of: bytes.push(value.bytes) - 1 } : { $: "packed", of: place };
}

/** Half a character has no bytes of its own: such a text stays in the JSON. */
function packText(text: string, { bytes, texts }: Parts): string | Marked {
  if (text.length < LONG_TEXT || !text.isWellFormed()) return text;
  const place = texts.get(text) ?? bytes.push(encoder.encode(text)) - 1;
  texts.set(text, place);
  return { $: "text", of: place };
}

function packMembers<Container extends object>(
  container: Container,
  keys: Iterable<string | number>,
  copy: () => Container,
  parts: Parts,
  depth: number,
): Container {
  let packed = container;
  for (const key of keys) {
    const member = container[key as keyof Container];
    const plain = packValue(member, parts, depth + 1);
    if (plain === member) continue;
    if (packed === container) packed = copy();
    packed[key as keyof Container] = plain as never;
  }
  return packed;
}

interface Received {
  /** A long text is read once, however often it is named. */
  readonly parts: (ArrayBuffer | string)[];
  readonly packed: unknown[];
  readonly lastPacked: readonly unknown[];
}

function unpackValue(value: unknown, received: Received): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (!Array.isArray(value) && Object.hasOwn(value, "$")) return unpackMarked(value as Marked, received);
  const container = value as Record<string, unknown>;
  for (const key of Object.keys(container)) {
    const member = container[key];
    if (typeof member === "object" && member !== null) container[key] = unpackValue(member, received);
  }
  return value;
}

function unpackMarked({ $: kind, of }: Marked, received: Received): unknown {
  switch (kind) {
    case "undefined":
      return undefined;
    case "number":
      return Number(of);
    case "bigint":
      return BigInt(of as string);
    case "text":
      return readText(received, of as number);
    case "json":
    case "packed": {
      const value = kind === "json" ? JSON.parse(readText(received, of as number)) : received.lastPacked[of as number];
      received.packed.push(value);
      return value;
    }
    case "ArrayBuffer":
      return received.parts[of as number];
    case "Date":
      return new Date(unpackValue(of, received) as number);
    case "Map":
      return new Map(unpackValue(of, received) as [unknown, unknown][]);
    case "Set":
      return new Set(unpackValue(of, received) as unknown[]);
    case "Error": {
      const [name, message] = of as [string, string];
      return Object.assign(new Error(message), { name });
    }
    case "record":
      return Object.fromEntries(unpackValue(of, received) as [string, unknown][]);
  }
  if (!Object.hasOwn(VIEWS, kind)) throw new TypeError(`"${kind}" is no kind of value that can be received.`);
  return new VIEWS[kind](received.parts[of as number] as ArrayBuffer);
}

function readText({ parts }: Received, place: number): string {
  const part = parts[place]!;
  const text = typeof part === "string" ? part : decoder.decode(part);
  parts[place] = text;
  return text;
}

const isJsonNumber = (value: number): boolean => Number.isFinite(value) && !Object.is(value, -0);

const numberText = (value: number): string => (value === 0 ? "-0" : String(value));

/** `instanceof` fails for values of another realm, such as a frame's. */
const kindOf = (value: object): string => Object.prototype.toString.call(value).slice(8, -1);
