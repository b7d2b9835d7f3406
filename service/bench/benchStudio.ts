/*
 * Starts the service as a child process on a fresh temporary data folder, signs in over HTTP with
 * the owner key found in that folder, and hands out functions that create projects and send edits.
 * A project object carries the revision that its next edit builds on, so edits of one project are
 * awaited one after the other, while different projects can be edited at once. end() comes last,
 * since it stops the process and removes the folder.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectOperation } from "@corvane/project-ops";

interface BenchProject {
  readonly id: string;
  readonly trackId: string;
  revision: number;
}

/** The service as a program of its own, with somebody signed in who edits. */
export async function startBenchStudio() {
  const dataFolder = mkdtempSync(join(tmpdir(), "corvane-bench-"));
  const child = spawn(process.execPath, [join(import.meta.dirname, "../src/main.ts")], {
    stdio: ["pipe", "pipe", "inherit"],
    env: { ...process.env, PORT: "0", RAVO_SERVICE_DATA: dataFolder },
  });
  // The first output has to hold the whole JSON line: its listening field is the base URL, and no
  // request can be sent before it.
  const [line] = await once(child.stdout, "data");
  const url: string = JSON.parse(String(line)).listening;

  async function post<Answer>(route: string, body: object, headers: Record<string, string>): Promise<Answer> {
    const answer = await fetch(url + route, { method: "POST", body: JSON.stringify(body), headers });
    if (!answer.ok) throw new Error(await answer.text());
    return answer.json() as Promise<Answer>;
  }

  const ownerKey = readFileSync(join(dataFolder, "owner-key"), "utf8");
  // This answer brings no access token, so it's passed on whole to the refresh route, which trades
  // its refresh_token for one.
  const first = await post<{ refresh_token: string }>("/local/session", {}, { "X-Ravo-Owner-Key": ownerKey });
  const { access_token: token } = await post<{ access_token: string }>("/auth/refresh", first, {});
  const signedIn = { Authorization: `Bearer ${token}` };

  const studio = {
    url,
    token,
    dataFolder,
    async createProject(): Promise<BenchProject> {
      const { id } = await post<{ id: string }>("/agent/projects", {}, signedIn);
      const project = { id, trackId: randomUUID(), revision: 1 };
      // Through studio.edit, so that the project's revision already counts the track when it's
      // handed out.
      await studio.edit(project, { type: "track.create", track: { id: project.trackId, name: "Lead" } });
      return project;
    },
    /** Answers how many bytes the service keeps of the edit. */
    async edit(project: BenchProject, operation: ProjectOperation): Promise<number> {
      const request = { clientOpId: randomUUID(), baseRevision: project.revision, ops: [operation] };
      const event = await post<{ revision: number }>(`/agent/projects/${project.id}/ops`, request, signedIn);
      project.revision = event.revision;
      return JSON.stringify(event).length;
    },
    async end() {
      child.stdin.end();
      // The folder may only go once the process has ended, as its database lies in there.
      await once(child, "exit");
      rmSync(dataFolder, { recursive: true });
    },
  };
  return studio;
}

/** A bar of notes, each behind the last. */
export function newClip({ trackId, revision }: BenchProject): ProjectOperation {
  // Eighth 0 stands at 1:1 and eighth 7 at 1:4.5, so the notes fill the clip's 4 beats. The
  // revision places the clip: at revision 2 it starts at beat 8, at revision 3 at beat 12, right
  // behind.
  const ravoscript = Array.from({ length: 8 }, (_, eighth) => `N: C4 @1:${1 + eighth / 2} → 0.5`).join("\n");
  return {
    type: "clip.create",
    clip: { id: randomUUID(), trackId, startBeat: revision * 4, lengthBeats: 4, ravoscript },
  };
}
