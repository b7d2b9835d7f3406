/*
 * Drives the page's client against the registered handlers within one process, with a map of
 * handlers in place of the real transport. A call goes from the client through the sender check to
 * the handlers and the one repository of the process, which opens its database on first use. Tests
 * that need to look behind the channels ask that same repository directly. Every test starts in an
 * empty user data directory, so a project has to be seeded before it can be edited.
 */
import { copyFileSync, existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  agentRevertRejected,
  confirmNotContiguous,
  createEdgeClient,
  EdgeError,
  localProjectEdge,
  matchEdgeFailure,
  workingGenerationConflict,
} from "@corvane/agent";
import type { PageRequest } from "@corvane/desktop";
import { confirmedRevision, workingGeneration } from "@corvane/project-ops";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { getAssetApiClient } from "../assets/index.ts";
import { assertTrustedRendererSender } from "../shell/trustedSender.ts";
import { closeLocalProjectRepository, getLocalProjectRepository } from "./localProjectRepository.ts";
import { registerLocalProjectIpc } from "./registerLocalProjectIpc.ts";
import { temporaryDirectory } from "./testing/openTestStore.ts";
import { PROJECT_ID, testClip, testId, testSnapshot } from "./testing/projects.ts";
import { setUserDataDirectory } from "./userDataDirectory.ts";

let directory: string;

// The repository is one variable for the whole process. Closing it after each test clears that
// variable, so that the next test opens a database in its own directory instead of going on with
// the old one.
beforeEach(() => {
  directory = temporaryDirectory();
  setUserDataDirectory(directory);
  onTestFinished(closeLocalProjectRepository);
});

/** The page's side of the channels; records are copied on their way, as between two processes. */
function connect({ isPackaged = false, address = "corvaneapp://app/" } = {}) {
  // Only the sender's address differs between tests; the cast stands for the rest of a page's
  // request.
  const request = { sender: { isDestroyed: () => false, address: () => address } } as PageRequest;
  const handlers = new Map<string, (request: PageRequest, ...args: unknown[]) => unknown>();
  registerLocalProjectIpc({
    desktop: { app: { isPackaged }, requests: { handle: (name, handler) => void handlers.set(name, handler) } },
    assertTrustedSender: assertTrustedRendererSender,
  });
  // Arguments and answers are both cloned, so a value that can't be cloned, such as a function,
  // fails here, and neither side can change an object that the other still holds.
  return createEdgeClient(localProjectEdge, () => async (name, ...args) => {
    const answer = await handlers.get(name)!(request, ...structuredClone(args));
    return structuredClone(answer);
  });
}

/**
 * The constant type keeps "project.update" a literal, which the union of operations needs.
 */
const newTempo = (tempo: number) => ({ type: "project.update", updates: { tempo } }) as const;

describe("the page's channels to the store", () => {
  it("answer an edit with what it changed, and not with the whole project", async () => {
    const client = connect();
    expect(await client.seedProjectStateIfAbsent(testSnapshot())).toBe(true);
    const edit = { projectId: PROJECT_ID, clientOpId: "a", ops: [newTempo(90)] };
    const reply = await client.applyLocalMutation(edit);
    expect(reply).toMatchObject({ idempotent: false, patch: { projectMetadata: { tempo: 90 } } });
    // The same change under a second id takes the coalescing way in, whose answer has to lose its
    // state as well.
    const gesture = await client.applyCoalescedLocalMutation({ ...edit, clientOpId: "b", coalesceKey: "tempo" });
    for (const outcome of [reply, gesture]) expect(outcome).not.toHaveProperty("state");

    // The state read through the channel has to equal what the repository gives directly: nothing
    // is lost in the copying.
    const state = await client.getProjectState(PROJECT_ID);
    expect(state).toEqual(await getLocalProjectRepository().getProjectState(PROJECT_ID));
    expect(state?.workingSnapshot.project.tempo).toBe(90);
  });

  it("tell the page which state of the project it missed", async () => {
    const client = connect();
    await client.seedProjectStateIfAbsent(testSnapshot());
    const edit = { projectId: PROJECT_ID, clientOpId: "a", ops: [newTempo(90)] };
    // Seeding leaves the project at working generation 1, so an edit that expects 7 is turned
    // down.
    const failure = await client
      .applyLocalMutation({ ...edit, expectedWorkingGeneration: workingGeneration(7) })
      .catch((error) => matchEdgeFailure(workingGenerationConflict, error));
    // The whole object is compared: the two generations have to arrive as fields of their own, not
    // just within the sentence.
    expect(failure).toEqual({
      code: "WORKING_GENERATION_CONFLICT",
      message: "Working generation conflict: expected 7, found 1",
      expected: 7,
      actual: 1,
    });
  });

  it("take in what the hosted service has, one revision after the other", async () => {
    const client = connect();
    await client.seedProjectStateIfAbsent(testSnapshot());
    await client.applyLocalMutation({ projectId: PROJECT_ID, clientOpId: "a", ops: [newTempo(90)] });
    // The seeded project is confirmed up to revision 5, so 6 is the only revision that follows on.
    const claim = await client.claimNextOutboxEntry(PROJECT_ID);
    expect(claim).toMatchObject({ operation: { clientOpId: "a" }, confirmedRevision: 5 });
    const confirm = (revision: number) =>
      client.confirmOperation({
        projectId: PROJECT_ID,
        clientOpId: "a",
        remoteRevision: confirmedRevision(revision),
        ops: [],
        source: "http",
      });
    // Revision 7 would leave out 6 and is refused. The refusal uses nothing up: the same operation
    // is confirmed with 6 right after.
    const failure = await confirm(7).catch((error) => matchEdgeFailure(confirmNotContiguous, error));
    expect(failure).toMatchObject({ confirmed: 5, remote: 7 });
    const confirmed = await confirm(6);
    expect(confirmed).toMatchObject({ duplicate: false, patch: { confirmedRevision: 6 } });
    expect(confirmed).not.toHaveProperty("state");

    // A reseed replaces the confirmed project as a whole, so it may go from 6 to 8 without a gap
    // being reported. Its answer keeps the state, unlike that of a confirmation.
    const snapshot = testSnapshot({ revision: 8 });
    const reseed = { projectId: PROJECT_ID, snapshot, requestKey: "k", pending: "reapply" } as const;
    expect(await client.reseedFromCloud(reseed)).toMatchObject({ status: "applied", state: { confirmedRevision: 8 } });
  });

  it("resolve a command, also into nothing", async () => {
    const client = connect();
    await client.seedProjectStateIfAbsent(testSnapshot({ clips: [testClip()] }));
    const change = (clientOpId: string) =>
      client.applyResolvedCommand({
        projectId: PROJECT_ID,
        clientOpId,
        command: { kind: "meter.change", timeSignature: "3/4" },
      });
    // The first change of meter takes the one clip along, hence one restored. The second asks for
    // the meter that the project has by then, so nothing is applied, and the null has to get
    // through the handler as null.
    const { applied, ...tally } = await change("a");
    expect(tally).toEqual({ restored: 1, skipped: 0, meterSkipped: 0 });
    expect(applied?.patch.projectMetadata?.timeSignature).toBe("3/4");
    expect(applied).not.toHaveProperty("state");
    expect(await change("b")).toEqual({ applied: null, restored: 0, skipped: 0, meterSkipped: 0 });
  });

  it("say why the agent's changes can't be taken back", async () => {
    const client = connect();
    await client.seedProjectStateIfAbsent(testSnapshot());
    const revert = {
      projectId: PROJECT_ID,
      canonicalReceiptReferences: ["a"],
      clientOpId: "b",
      mode: "force",
    } as const;
    // No mutation has left a receipt "a", and even the mode "force" can't do without one.
    const failure = await client
      .revertAgentMutations(revert)
      .catch((error) => matchEdgeFailure(agentRevertRejected, error));
    expect(failure).toEqual({ code: "AGENT_REVERT_REJECTED", message: "Mutation receipt not found: a" });
  });

  it("say which recordings have lost their only file, for as long as it is gone", async () => {
    const client = connect();
    await client.seedProjectStateIfAbsent(testSnapshot());
    const repository = getLocalProjectRepository();
    const sourcePath = join(temporaryDirectory(), "take.wav");
    writeFileSync(sourcePath, "la la la");
    const take = await repository.importCollectedAsset({ projectId: PROJECT_ID, assetId: "take", sourcePath });
    const path = join(directory, "projects", PROJECT_ID, take.localRelativePath!);
    // One asset and the list are answered by separate handlers, each of which adds the file's
    // state itself, so both are asked.
    const states = async () => {
      const [listed] = await client.listProjectAssets(PROJECT_ID);
      return [(await client.getProjectAsset(PROJECT_ID, "take"))?.localState, listed.localState];
    };
    // Only the project's own copy goes; the source stays and is copied back below.
    rmSync(path);
    // With the file gone, the answer depends on the remote state: a recording that is only local
    // is missing, one still waiting for its upload is deleted, and one that the service has still
    // counts as present.
    for (const [remoteState, localState] of [
      ["local_only", "missing"],
      ["upload_pending", "deleted"],
      ["available", "present"],
    ] as const) {
      repository.updateProjectAssetRemoteState(PROJECT_ID, "take", remoteState);
      expect(await states(), remoteState).toEqual([localState, localState]);
    }
    repository.updateProjectAssetRemoteState(PROJECT_ID, "take", "local_only");
    // The store's own record still says "present": the loss is worked out for each answer and
    // never written down, which is why copying the file back is enough to undo it.
    expect((await repository.getProjectAsset(PROJECT_ID, "take"))?.localState).toBe("present");
    copyFileSync(sourcePath, path);
    expect(await states()).toEqual(["present", "present"]);
  });

  it("pass on what nobody declared as a plain error", async () => {
    // Both expectations wait for the same promise, so the rename is tried once. Its error has no
    // entry in localProjectFailureOf and arrives with its message alone.
    const missing = connect().renameLocalProject({ projectId: testId(9), name: "Song" });
    await expect(missing).rejects.toThrow(testId(9));
    await expect(missing).rejects.not.toBeInstanceOf(EdgeError);
  });

  it.each([true, false])("refuse a broken operation, packaged or not (%s)", async (isPackaged) => {
    const client = connect({ isPackaged });
    await client.seedProjectStateIfAbsent(testSnapshot());
    // The cast gets a clip.create without its clip past the type checker.
    const ops = [{ type: "clip.create" }] as never;
    const refused = await client.applyLocalMutation({ projectId: PROJECT_ID, clientOpId: "a", ops }).catch((e) => e);
    // While the studio is being developed, the fault is the caller's; for users, the store has the last word.
    expect(refused instanceof EdgeError && refused.failure.code).toBe(!isPackaged && "INVALID_REQUEST");
    // Whichever side refuses, nothing may be left waiting to be sent.
    expect(await client.hasPendingLocalWork(PROJECT_ID)).toBe(false);
  });

  it("do nothing for a stranger", async () => {
    await expect(connect({ address: "https://elsewhere/" }).createLocalProject()).rejects.toThrow("Untrusted");
    // The directory was empty before, so a missing database file shows that the sender is checked
    // before the repository is asked for.
    expect(existsSync(join(directory, "ravo-local.db"))).toBe(false);
  });

  it("say where the hosted service is, and leave the sign-in", async () => {
    // The asset client is shared by the whole process. The token is set once, and both
    // configurations below have to leave it alone.
    getAssetApiClient().setAuthToken("token");
    for (const apiBaseUrl of ["https://service.example", ""]) {
      await connect().configureAssetTransfers({ apiBaseUrl });
      expect(getAssetApiClient().getApiBaseUrl()).toBe(apiBaseUrl);
    }
    expect(getAssetApiClient().getAuthToken()).toBe("token");
  });
});
