import { z } from "zod";
import { channel, idSchema } from "../edge.ts";

/** What one agent run did to the project, in the names of its tracks. */
export interface RunChangeSummary {
  /** In the order in which the run first touched them. */
  readonly tracks: readonly RunTrackChange[];
  readonly projectSettings: boolean;
  /** How many removed tracks have no name left; absent when there are none. */
  readonly unnamedRemoved?: number;
}

export interface RunTrackChange {
  readonly name: string;
  readonly change: "added" | "edited" | "removed";
}

export const runChangeChannels = {
  listRunChangeSummary: channel<[runId: string], RunChangeSummary>({
    name: "localproject/list-run-change-summary",
    args: z.tuple([idSchema]),
  }),
};
