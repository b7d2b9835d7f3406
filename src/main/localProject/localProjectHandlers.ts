import {
  type AssetTransferConfiguration,
  type EdgeHandlers,
  localProjectEdge,
  type ServeEdgeCall,
  serveEdge,
} from "@corvane/agent";
import { localProjectFailureOf } from "./localProjectFailures.ts";
import { withoutProjectState } from "./repository/projectedOutcome.ts";
import type { SqliteLocalProjectRepository } from "./sqliteLocalProjectRepository.ts";
import { PAGE_OPERATIONS } from "./storeOperations.ts";

type GetRepository = () => SqliteLocalProjectRepository;
type ConfigureAssetTransfers = (configuration: AssetTransferConfiguration) => void;

/** Answers the page's calls. The database is opened by the first of them. */
export function serveLocalProject(
  getRepository: GetRepository,
  configureAssetTransfers: ConfigureAssetTransfers,
  { deepChecks }: { readonly deepChecks: boolean },
): ServeEdgeCall {
  const handlers = createLocalProjectHandlers(getRepository, configureAssetTransfers);
  return serveEdge(localProjectEdge, handlers, { deepChecks, failureOf: localProjectFailureOf });
}

export function createLocalProjectHandlers(
  getRepository: GetRepository,
  configureAssetTransfers: ConfigureAssetTransfers,
): EdgeHandlers<typeof localProjectEdge> {
  return {
    ...forwardToRepository(getRepository),
    async applyResolvedCommand(request) {
      const { applied, ...tally } = await getRepository().applyResolvedCommand(request);
      return { applied: applied && withoutProjectState(applied), ...tally };
    },
    configureAssetTransfers,
  };
}

/** The page follows these by their patch. Their state would be megabytes more to copy, for each touch of a fader. */
const ANSWERED_WITHOUT_STATE: readonly string[] = [
  "applyLocalMutation",
  "applyCoalescedLocalMutation",
  "applyRemoteCatchUp",
  "confirmOperation",
] satisfies (keyof typeof PAGE_OPERATIONS)[];

function forwardToRepository(getRepository: GetRepository) {
  const handlers = Object.keys(PAGE_OPERATIONS).map((method) => {
    const call = async (...args: unknown[]) => {
      const repository = getRepository() as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>;
      const answer = await repository[method](...args);
      return ANSWERED_WITHOUT_STATE.includes(method) ? withoutProjectState(answer as { state: unknown }) : answer;
    };
    return [method, call];
  });
  return Object.fromEntries(handlers) as Pick<SqliteLocalProjectRepository, keyof typeof PAGE_OPERATIONS>;
}
