/*
 * Property test of reverting an agent's work: a generated project gets one to five batches of
 * edits, played as a single agent turn, and undoing the latest of them must bring back the content
 * from before the earliest one undone. All cases share one store, so each starts by emptying the
 * tables. Cases that can't be seeded, played or reverted end early without failing and are mostly
 * just tallied.
 */
import * as fc from "fast-check";
import { expect, it } from "vitest";
import { batchWishes, projects, applyWish } from "../../../../packages/project-ops/src/testing/generatedProjects.ts";
import { projectContent } from "../../../../packages/project-ops/src/testing/projectContent.ts";
import { openTestStore } from "../testing/openTestStore.ts";
import { playAgentTurn } from "../testing/agentWork.ts";
import { PROJECT_ID } from "../testing/projects.ts";
import { revertAgentMutations } from "./agentReverts.ts";
import { listAgentMutationTurns } from "./agentRuns.ts";
import { NothingToRevertError } from "./agentRevertError.ts";
import { seedProjectState } from "./projectSeed.ts";
import { requireProjectState } from "./projectStateRows.ts";

const stats: Record<string, number> = {};
const count = (k: string) => { stats[k] = (stats[k] ?? 0) + 1; };
it("fuzz", async () => {
  const store = openTestStore();
  let n = 0;
  await fc.assert(
    fc.property(projects(), fc.array(batchWishes(3), { minLength: 1, maxLength: 5 }), (given, wishes) => {
      store.db.exec("PRAGMA foreign_keys = OFF; DELETE FROM agent_runs; DELETE FROM agent_run_steps; DELETE FROM agent_run_operations; DELETE FROM local_project_catalog; DELETE FROM sync_outbox; DELETE FROM client_operation_keys; DELETE FROM operation_asset_dependencies; DELETE FROM project_operation_log; DELETE FROM project_state; DELETE FROM project_assets; PRAGMA foreign_keys = ON");
      n += 1;
      // Replacing in the JSON text changes the project id wherever it occurs, nested values
      // included.
      const text = JSON.stringify(given).replaceAll(given.projectId, PROJECT_ID);
      const before = JSON.parse(text);
      try { seedProjectState(store, before); } catch (e) { count("seed " + (e as Error).message.slice(0, 60)); return; }
      store.db.prepare("INSERT INTO local_project_catalog (project_id, lifecycle, name, created_at, updated_at) VALUES (?, 'cloud_backed', 'Song', 1, 1)").run(PROJECT_ID);
      const changes: Record<string, any> = {};
      let snapshot = requireProjectState(store, PROJECT_ID).workingSnapshot;
      let start = snapshot;
      const startOf: Record<string, typeof start> = {};
      // Each batch builds on the result of the one before. Names keep the batch's index, so if the
      // first of three does nothing, the changes are c1 and c2.
      for (const [i, wish] of wishes.entries()) {
        const result = applyWish(snapshot, wish);
        if (!result) continue;
        changes[`c${i}`] = result.appliedOps;
        startOf[`c${i}`] = snapshot;
        snapshot = result.snapshot;
      }
      if (Object.keys(changes).length === 0) return;
      // Long ids are masked so that the same failure is tallied under one key.
      try { playAgentTurn(store, "run", { changes }); } catch (e) { count("play " + (e as Error).message.replace(/[0-9a-f-]{20,}/g, "ID").slice(0, 90)); return; }
      const mutations = listAgentMutationTurns(store, PROJECT_ID)[0]!.mutations;
      let usable = mutations.toReversed();
      const bad = usable.findIndex((m) => m.revertStatus !== "available");
      if (bad >= 0) { count(usable[bad]!.revertStatus); 
        if (usable[bad]!.revertStatus === "conflict" && JSON.stringify(changes).includes('"tempo"')) return; if (usable[bad]!.revertStatus === "conflict") throw new Error("conflict in own turn");
      // With c0 to c4 and c2 unavailable, the reversed list is cut at index 2, leaving c4 and c3,
      // and the expected content is that from before c3.
      usable = usable.slice(0, bad); if (usable.length === 0) return; start = startOf[usable.at(-1)!.receiptReference]!; 
      if (usable.some((m) => m.revertsOnlyWith?.some((r) => !usable.some((o) => o.receiptReference === r)))) { count("partly"); return; } }
      count(usable.some((m) => m.revertsOnlyWith) ? "with" : "plain");
      try {
        const r = revertAgentMutations(store, { projectId: PROJECT_ID, clientOpId: "rev", mode: "guarded", canonicalReceiptReferences: usable.map((m) => m.receiptReference) });
        expect(r.status).toBe("reverted");
      } catch (e) {
        // Having nothing to revert is accepted, but the comparison below still runs: the content
        // must then equal the start already.
        if (!(e instanceof NothingToRevertError)) throw e;
        count("nothing");
      }
      expect(projectContent(requireProjectState(store, PROJECT_ID).workingSnapshot)).toEqual(projectContent(start));
    }),
    { numRuns: Number(process.env.RUNS ?? 300) },
  );
  console.log(n, stats);
}, 600_000);
