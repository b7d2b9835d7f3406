// The parts of a ZIP file that bundles have. All numbers in it are unsigned and little-endian.

export const ZIP_LOCAL_SIGNATURE = 0x04034b50;
const ZIP_DESCRIPTOR_SIGNATURE = 0x08074b50;
export const ZIP_CENTRAL_SIGNATURE = 0x02014b50;
export const ZIP_EOCD_SIGNATURE = 0x06054b50;

export const ZIP_LOCAL_BYTES = 30;
const ZIP_DESCRIPTOR_BYTES = 16;
export const ZIP_CENTRAL_BYTES = 46;
export const ZIP_EOCD_MIN_BYTES = 22;

export const ZIP_STORE_METHOD = 0;
export const ZIP_DEFLATE_METHOD = 8;
export const ZIP_ENCRYPTED_FLAG = 1;
/** The name is UTF-8, and checksum and sizes come after the data. */
export const ZIP_UTF8_DATA_DESCRIPTOR_FLAG = 0x0808;
/** Noon on the first of January 2000 for every entry, so that the same project gives the same file. */
export const ZIP_DOS_TIME = 12 << 11;
export const ZIP_DOS_DATE = (20 << 9) | (1 << 5) | 1;

export const ZIP_UINT16_MAX = 0xffff;
/** The largest archive. Read from one, it says that the true value stands in a record of the larger format. */
export const ZIP_UINT32_MAX = 0xffff_ffff;
export const PROJECT_BUNDLE_ZIP_MAX_ENTRIES = 65_535;

/** The archive's size, known before anything is written. */
export function zipByteLength(entries: Iterable<{ name: Uint8Array; byteLength: number }>): number {
  let total = ZIP_EOCD_MIN_BYTES;
  for (const entry of entries) total += zipEntryByteLength(entry) + ZIP_CENTRAL_BYTES + entry.name.length;
  return total;
}

/** Without its line in the directory. */
export function zipEntryByteLength({ name, byteLength }: { name: Uint8Array; byteLength: number }): number {
  return ZIP_LOCAL_BYTES + name.length + byteLength + ZIP_DESCRIPTOR_BYTES;
}

export interface ZipEntryRecord {
  name: Uint8Array;
  crc32: number;
  byteLength: number;
  /** Where its local header stands. */
  offset: number;
}

export function localHeader(name: Uint8Array): Buffer {
  const header = Buffer.alloc(ZIP_LOCAL_BYTES + name.length);
  header.writeUInt32LE(ZIP_LOCAL_SIGNATURE, 0);
  writeCommonFields(header, 4, name);
  header.set(name, ZIP_LOCAL_BYTES);
  return header;
}

export function dataDescriptor({ crc32, byteLength }: Pick<ZipEntryRecord, "crc32" | "byteLength">): Buffer {
  const descriptor = Buffer.alloc(ZIP_DESCRIPTOR_BYTES);
  descriptor.writeUInt32LE(ZIP_DESCRIPTOR_SIGNATURE, 0);
  writeContentFields(descriptor, 4, crc32, byteLength);
  return descriptor;
}

export function centralHeader({ name, crc32, byteLength, offset }: ZipEntryRecord): Buffer {
  const header = Buffer.alloc(ZIP_CENTRAL_BYTES + name.length);
  header.writeUInt32LE(ZIP_CENTRAL_SIGNATURE, 0);
  header.writeUInt16LE(FORMAT_VERSION, 4);
  writeCommonFields(header, 6, name);
  writeContentFields(header, 16, crc32, byteLength);
  header.writeUInt32LE(offset, 42);
  header.set(name, ZIP_CENTRAL_BYTES);
  return header;
}

export function endRecord(entryCount: number, directory: { offset: number; byteLength: number }): Buffer {
  const record = Buffer.alloc(ZIP_EOCD_MIN_BYTES);
  record.writeUInt32LE(ZIP_EOCD_SIGNATURE, 0);
  record.writeUInt16LE(entryCount, 8);
  record.writeUInt16LE(entryCount, 10);
  record.writeUInt32LE(directory.byteLength, 12);
  record.writeUInt32LE(directory.offset, 16);
  return record;
}

const FORMAT_VERSION = 20;

/** From the version that a reader needs to the length of the name; what isn't written stays 0. */
function writeCommonFields(header: Buffer, at: number, name: Uint8Array): void {
  header.writeUInt16LE(FORMAT_VERSION, at);
  header.writeUInt16LE(ZIP_UTF8_DATA_DESCRIPTOR_FLAG, at + 2);
  header.writeUInt16LE(ZIP_STORE_METHOD, at + 4);
  header.writeUInt16LE(ZIP_DOS_TIME, at + 6);
  header.writeUInt16LE(ZIP_DOS_DATE, at + 8);
  header.writeUInt16LE(name.length, at + 22);
}

/** Stored as it is, the data has one size. */
function writeContentFields(record: Buffer, at: number, crc32: number, byteLength: number): void {
  record.writeUInt32LE(crc32, at);
  record.writeUInt32LE(byteLength, at + 4);
  record.writeUInt32LE(byteLength, at + 8);
}
