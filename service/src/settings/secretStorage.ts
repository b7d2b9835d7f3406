import { createCipheriv, createDecipheriv, createHash, randomBytes } from "node:crypto";
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const SERVICE_NAME = "Corvane Studio service";
const KEY_BYTES = 32;

/** The operating system's protected storage, or nothing where there is none. */
interface ProtectedStorage {
  read(name: string): Promise<string | undefined>;
  /** Answers whether the secret is kept there. */
  write(name: string, secret: string): Promise<boolean>;
  remove(name: string): Promise<void>;
}

/** Each data folder has its own names: two services on one machine mustn't take each other's secrets. */
export function openProtectedStorage(dataFolder: string): ProtectedStorage {
  const owner = createHash("sha256").update(dataFolder).digest("hex").slice(0, 12);
  const entry = async (name: string) => {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // The kernel's own keyring would lose the secret at the next start of the machine.
    return new AsyncEntry(SERVICE_NAME, `${owner} ${name}`, { linux: { store: "secret-service" } });
  };
  return {
    read: async (name) => (await (await entry(name)).getPassword()) ?? undefined,
    async write(name, secret) {
      try {
        await (await entry(name)).setPassword(secret);
        return true;
      } catch {
        return false;
      }
    },
    async remove(name) {
      await (await entry(name)).deletePassword().catch(() => {});
    },
  };
}

/** Encrypts with a key that lies in the data folder, where only its owner can read it. */
interface Sealer {
  seal(secret: string): string;
  open(sealed: string): string;
}

export function openSealer(dataFolder: string): Sealer {
  const path = join(dataFolder, "secrets-key");
  const key = () => {
    // A full disk leaves a file without the whole key, with which nothing can have been encrypted.
    const isWhole = statSync(path, { throwIfNoEntry: false })?.size === KEY_BYTES;
    if (!isWhole) writeFileSync(path, randomBytes(KEY_BYTES), { mode: 0o600, flush: true });
    return readFileSync(path);
  };
  return {
    seal(secret) {
      const nonce = randomBytes(12);
      const cipher = createCipheriv("aes-256-gcm", key(), nonce);
      const text = Buffer.concat([cipher.update(secret, "utf8"), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), text]).toString("base64");
    },
    open(sealed) {
      const bytes = Buffer.from(sealed, "base64");
      const decipher = createDecipheriv("aes-256-gcm", key(), bytes.subarray(0, 12));
      decipher.setAuthTag(bytes.subarray(12, 28));
      return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString("utf8");
    },
  };
}
