/*
 * Binds the channels that the page may call to the local repository and trims what goes back. Most
 * calls go to the repository method of the same name; a few have handlers of their own because
 * their answers are reshaped or need a look at the files. Answers that the page follows by patch
 * lose their state and the receipt in their metadata. Errors are noted and reworded on the way
 * out, after the declared failures have been sorted out.
 */
import {
  type AssetTransferConfiguration,
  type EdgeHandlers,
  isKeptStep,
  type LocalMutationResult,
  type LocalProjectOperation,
  localProjectEdge,
  type ServeEdgeCall,
  serveEdge,
  type WithoutState,
} from "@corvane/agent";
import type { EntitySnapshots } from "@corvane/project-ops";
import { listReviewedAssets } from "../audioSidecar/verifiedProjectAsset.ts";
import { withFileState } from "./assetFiles/withFileState.ts";
import { noteDatabaseDamage } from "./databaseDamage.ts";
import { localProjectFailureOf } from "./localProjectFailures.ts";
import { LOCAL_MUTATION_RECEIPT_METADATA_KEY } from "./mutationReceipt.ts";
import { withoutProjectState } from "./repository/projectedOutcome.ts";
import type { SqliteLocalProjectRepository } from "./sqliteLocalProjectRepository.ts";
import { withSentenceForPeople } from "./storageFaults.ts";
import { PAGE_OPERATIONS } from "./storeOperations.ts";

/**
 * A function and not the repository itself: it is asked anew on each call, so nothing is opened
 * before it is needed and a closed repository isn't held on to.
 */
type GetRepository = () => SqliteLocalProjectRepository;
type ConfigureAssetTransfers = (configuration: AssetTransferConfiguration) => void;

/** Answers the page's calls. The database is opened by the first of them. */
export function serveLocalProject(
  getRepository: GetRepository,
  configureAssetTransfers: ConfigureAssetTransfers,
  { deepChecks }: { readonly deepChecks: boolean },
): ServeEdgeCall {
  const handlers = createLocalProjectHandlers(getRepository, configureAssetTransfers);
  const serve = serveEdge(localProjectEdge, handlers, { deepChecks, failureOf: localProjectFailureOf });
  return async (channel, args) => {
    try {
      // Without the await, a rejected call would leave this block before the catch could see it.
      return await serve(channel, args);
    } catch (error) {
      // Damage is looked for in the original error, before the next line puts another in its
      // place.
      noteDatabaseDamage(error);
      throw withSentenceForPeople(error);
    }
  };
}

export function createLocalProjectHandlers(
  getRepository: GetRepository,
  configureAssetTransfers: ConfigureAssetTransfers,
): EdgeHandlers<typeof localProjectEdge> {
  // The handlers below come after the spread, so they win over a forwarded one of the same name.
  return {
    ...forwardToRepository(getRepository),
    async applyResolvedCommand(request) {
      const { applied, ...tally } = await getRepository().applyResolvedCommand(request);
      // When the command changed nothing, applied is null and stays null; the counts go back
      // either way.
      return { applied: applied && withStepOnly(forPage(applied)), ...tally };
    },
    async getProjectAsset(projectId, assetId) {
      const repository = getRepository();
      const asset = await repository.getProjectAsset(projectId, assetId);
      // An asset that isn't found is passed on as it came, without a look at the disk.
      return asset && withFileState(asset, repository.getProjectsBaseDir());
    },
    async listProjectAssets(projectId) {
      const repository = getRepository();
      const projectsFolder = repository.getProjectsBaseDir();
      const assets = await listReviewedAssets(repository, projectsFolder, projectId);
      return assets.map((asset) => withFileState(asset, projectsFolder));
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

interface PageAnswer {
  readonly state: unknown;
  readonly operation?: LocalProjectOperation;
}

/** The receipt comes as its basis already: a change of tempo or of many clips would be sent twice. */
function forPage<Answer extends PageAnswer>(answer: Answer): Omit<Answer, "state"> {
  const { operation } = answer;
  // Without metadata there is no receipt to take out, and an answer without an operation ends here
  // too.
  if (!operation?.metadata) return withoutProjectState(answer);
  // The receipt is left out of a copy; the operation that the store handed over keeps its own.
  const { [LOCAL_MUTATION_RECEIPT_METADATA_KEY]: _, ...metadata } = operation.metadata;
  return withoutProjectState({ ...answer, operation: { ...operation, metadata } });
}

/** Of such a receipt the page reads only the step, and not even that where the store keeps it. */
function withStepOnly(answer: WithoutState<LocalMutationResult>): WithoutState<LocalMutationResult> {
  // Changes and inverse operations are always emptied. The snapshots of both sides go only when
  // the step is a kept one; without a step, or with another kind, they stay for the page.
  const { step, receiptBasis } = answer;
  const isKept = step !== undefined && isKeptStep(step);
  const sides = isKept ? { beforeSnapshots: NOTHING, afterSnapshots: NOTHING } : {};
  const revert = { ...receiptBasis.revert, inverseOps: [], ...sides };
  return { ...answer, receiptBasis: { ...receiptBasis, changes: [], revert } };
}

const NOTHING: EntitySnapshots = { tracks: {}, clips: {}, automationLanes: {} };

function forwardToRepository(getRepository: GetRepository) {
  const handlers = Object.keys(PAGE_OPERATIONS).map((method) => {
    const call = async (...args: unknown[]) => {
      const repository = getRepository() as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>;
      // Called on the repository, so that the method keeps its "this"; taken out first, it would
      // lose it.
      const answer = await repository[method](...args);
      return ANSWERED_WITHOUT_STATE.includes(method) ? forPage(answer as PageAnswer) : answer;
    };
    return [method, call];
  });
  // The cast vouches for the names: the compiler doesn't check the calls made by name above.
  return Object.fromEntries(handlers) as Pick<SqliteLocalProjectRepository, keyof typeof PAGE_OPERATIONS>;
}
