import { close, type LocalProjectStoreOptions, openStore } from "./repository/openStore.ts";
import { type FetchAsset, getProjectsBaseDir, type LocalProjectStore } from "./repository/store.ts";
import { PAGE_OPERATIONS, SERVICE_OPERATIONS } from "./storeOperations.ts";

class OpenRepository {
  readonly store: LocalProjectStore;

  constructor(dbPath: string, options?: LocalProjectStoreOptions) {
    this.store = openStore(dbPath, options);
  }

  getProjectsBaseDir(): string {
    return getProjectsBaseDir(this.store);
  }

  /** For what can't go on without an asset's file. */
  fetchAssetsWith(fetchAsset: FetchAsset): void {
    this.store.fetchAsset = fetchAsset;
  }

  close(): void {
    close(this.store);
  }
}

type PageOperations = typeof PAGE_OPERATIONS;
type ServiceOperations = typeof SERVICE_OPERATIONS;
type ArgumentsOf<Operation> = Operation extends (store: LocalProjectStore, ...args: infer Args) => unknown
  ? Args
  : never;

/** Every operation, without the store that it takes first. */
type OperationMethods = {
  [Name in keyof PageOperations]: (
    ...args: ArgumentsOf<PageOperations[Name]>
  ) => Promise<Awaited<ReturnType<PageOperations[Name]>>>;
} & {
  [Name in keyof ServiceOperations]: (
    ...args: ArgumentsOf<ServiceOperations[Name]>
  ) => ReturnType<ServiceOperations[Name]>;
};

type Operation = (store: LocalProjectStore, ...args: unknown[]) => unknown;

for (const [name, operation] of Object.entries(SERVICE_OPERATIONS as Record<string, Operation>)) {
  addMethod(name, function (...args) {
    return operation(this.store, ...args);
  });
}
// The page waits for its answers in any case, so these behave alike wherever they are called from.
for (const [name, operation] of Object.entries(PAGE_OPERATIONS as Record<string, Operation>)) {
  addMethod(name, async function (...args) {
    return operation(this.store, ...args);
  });
}

function addMethod(name: string, method: (this: OpenRepository, ...args: unknown[]) => unknown): void {
  Object.defineProperty(OpenRepository.prototype, name, { value: method, configurable: true, writable: true });
}

/** The open store with its operations as methods. */
export type SqliteLocalProjectRepository = OpenRepository & OperationMethods;
export const SqliteLocalProjectRepository = OpenRepository as new (
  dbPath: string,
  options?: LocalProjectStoreOptions,
) => SqliteLocalProjectRepository;
