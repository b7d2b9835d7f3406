import { hasPendingLocalWork } from "./repository/operationLog.ts";
import { seedProjectState, seedProjectStateIfAbsent } from "./repository/projectSeed.ts";
import { getProjectState } from "./repository/projectState.ts";
import { close, getProjectsBaseDir, LocalProjectStore, type LocalProjectStoreOptions } from "./repository/store.ts";

type Rest<Operation> = Operation extends (store: LocalProjectStore, ...args: infer Args) => unknown ? Args : never;

/**
 * Every operation of the store as a method. Those behind a channel answer later, so that they behave alike wherever they
 * are called from.
 */
export class SqliteLocalProjectRepository {
  readonly store: LocalProjectStore;

  constructor(dbPath: string, options?: LocalProjectStoreOptions) {
    this.store = new LocalProjectStore(dbPath, options);
  }

  getProjectsBaseDir(): string {
    return getProjectsBaseDir(this.store);
  }

  close(): void {
    close(this.store);
  }

  async seedProjectState(...args: Rest<typeof seedProjectState>) {
    return seedProjectState(this.store, ...args);
  }

  async seedProjectStateIfAbsent(...args: Rest<typeof seedProjectStateIfAbsent>) {
    return seedProjectStateIfAbsent(this.store, ...args);
  }

  async getProjectState(...args: Rest<typeof getProjectState>) {
    return getProjectState(this.store, ...args);
  }

  async hasPendingLocalWork(...args: Rest<typeof hasPendingLocalWork>) {
    return hasPendingLocalWork(this.store, ...args);
  }
}
