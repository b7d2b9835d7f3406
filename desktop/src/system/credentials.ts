import type { CredentialStorage } from "../desktop.ts";

/**
 * Entries in the system's protected storage. On Linux that is the desktop's secret service alone: the kernel's own
 * keyring would take a secret too, and lose it at the next start of the machine.
 */
export function createCredentialStorage(service: string): CredentialStorage {
  const entry = async (name: string) => {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    return new AsyncEntry(service, name, { linux: { store: "secret-service" } });
  };
  const attempt = async <Answer>(work: () => Promise<Answer>): Promise<Answer> => {
    try {
      return await work();
    } catch (error) {
      throw new Error(`The system's protected storage can't be used: ${(error as Error).message}`, { cause: error });
    }
  };
  return {
    get: (name) => attempt(async () => (await entry(name)).getPassword()),
    set: (name, value) => attempt(async () => (await entry(name)).setPassword(value)),
    delete: (name) => attempt(async () => void (await (await entry(name)).deletePassword())),
  };
}
