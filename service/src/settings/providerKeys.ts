import type { ProviderKeyProvider } from "@corvane/agent-contracts";
import { PROVIDER_KEY_PROVIDERS } from "@corvane/api-contracts";
import { Refusal } from "../http/refusal.ts";
import { type ServiceDatabase, statement } from "../store/openDatabase.ts";
import { openProtectedStorage, openSealer } from "./secretStorage.ts";

interface KeyRow {
  readonly provider: ProviderKeyProvider;
  readonly last4: string;
  /** The key, encrypted, where the system has no protected storage. */
  readonly sealed: string | null;
  readonly updated_at: number;
}

/** The users' own keys for the providers of models. None ever leaves the service but to its provider. */
export interface ProviderKeys {
  list(userId: string): object[];
  /** The providers for which the user has a key. */
  providers(userId: string): ProviderKeyProvider[];
  read(userId: string, provider: ProviderKeyProvider): Promise<string | undefined>;
  write(userId: string, provider: ProviderKeyProvider, key: string): Promise<void>;
  remove(userId: string, provider: ProviderKeyProvider): Promise<void>;
}

const NO_WHOLE_KEY =
  "This isn't a whole key. Providers show one in full only when it's made: make a new one there, and copy it.";

export function openProviderKeys(db: ServiceDatabase, dataFolder: string): ProviderKeys {
  const storage = openProtectedStorage(dataFolder);
  const sealer = openSealer(dataFolder);
  const nameOf = (userId: string, provider: string) => `${userId} ${provider}`;
  const rowsOf = (userId: string) => statement<KeyRow>(db, "SELECT * FROM provider_keys WHERE user_id = ?").all(userId);
  const rowOf = (userId: string, provider: string) => rowsOf(userId).find((row) => row.provider === provider);

  return {
    list(userId) {
      const rows = rowsOf(userId);
      return PROVIDER_KEY_PROVIDERS.map((provider) => {
        const row = rows.find((each) => each.provider === provider);
        if (!row) return { provider, configured: false };
        return { provider, configured: true, last4: row.last4, updatedAt: new Date(row.updated_at).toISOString() };
      });
    },
    providers: (userId) => rowsOf(userId).map(({ provider }) => provider),
    async read(userId, provider) {
      const row = rowOf(userId, provider);
      if (!row) return undefined;
      return row.sealed === null ? storage.read(nameOf(userId, provider)) : sealer.open(row.sealed);
    },
    async write(userId, provider, key) {
      // Copied where the provider shows only how it begins and ends, as in "sk-…k7Qd". It couldn't even be sent.
      if (!/^[!-~]+$/.test(key)) throw new Refusal(400, "INVALID_KEY", NO_WHOLE_KEY);
      const sealed = (await storage.write(nameOf(userId, provider), key)) ? null : sealer.seal(key);
      // A short key would be told whole.
      const last4 = key.length >= 12 ? key.slice(-4) : "";
      const insert = statement(db, "INSERT OR REPLACE INTO provider_keys VALUES (?, ?, ?, ?, ?)");
      insert.run(userId, provider, last4, sealed, Date.now());
    },
    async remove(userId, provider) {
      if (rowOf(userId, provider)?.sealed === null) await storage.remove(nameOf(userId, provider));
      statement(db, "DELETE FROM provider_keys WHERE user_id = ? AND provider = ?").run(userId, provider);
    },
  };
}
