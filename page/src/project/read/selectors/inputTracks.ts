import { z } from "zod";
import type { AppView } from "../../../appState/appView.ts";
import { createKeptRecords } from "../../../store/index.ts";
import type { TracksView } from "./projectMembership.ts";

type InputView = TracksView & Pick<AppView, "trackId" | "trackToPlay">;

/** Arming is synced, so it is also seen where somebody else is at the keys: only this says who means to record here. */
export const armedHere = createKeptRecords({
  prefix: "ravo.armedTrack:",
  /** The last one that was armed has the highest place. */
  schema: z.object({ projectId: z.string(), trackId: z.string(), place: z.number() }),
  name: "Tracks armed here",
});

/** The last one first. */
export const listArmedHere = (projectId: string): readonly { readonly trackId: string; readonly place: number }[] =>
  armedHere.list(projectId).toSorted((one, other) => other.place - one.place);

export const listRecordArmedTrackIds = (view: TracksView): readonly string[] => tracksWith(view, "recordArmed");

/** The tracks that are played live: those that record, else the selected one, else those that are monitored. */
export function resolveInputTrackIds(view: InputView): readonly string[] {
  const armed = listRecordArmedTrackIds(view);
  if (armed.length > 0) return armed;
  return projectTrackIds(view).includes(view.trackId) ? [view.trackId] : tracksWith(view, "monitorEnabled");
}

export function resolvePrimaryInputTrackId(view: InputView): string | null {
  const trackIds = resolveInputTrackIds(view);
  const chosen = [view.trackToPlay, view.trackId].find((id) => id !== null && trackIds.includes(id));
  const armed = listArmedHere(view.projectId).find(({ trackId }) => trackIds.includes(trackId));
  return chosen ?? armed?.trackId ?? trackIds[0] ?? null;
}

const tracksWith = (view: TracksView, flag: "recordArmed" | "monitorEnabled"): readonly string[] =>
  projectTrackIds(view).filter((id) => view.entities.tracks.get(id)?.[flag] === true);

const projectTrackIds = ({ projectId, lists }: TracksView): readonly string[] =>
  lists.tracksByProject.get(projectId) ?? [];
