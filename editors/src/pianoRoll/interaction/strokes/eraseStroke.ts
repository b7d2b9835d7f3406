/*
 * The stroke looks up the note under each visited place and queues its deletion, recognising notes
 * by content keys, and at the end it reselects what was selected at the start less what it
 * deleted.
 */
import { noteAddressesById } from "../../model/edit/scriptProjection.ts";
import { readProjectionSnapshot } from "../../model/selection/currentNotes.ts";
import { readSelectedNotes } from "../../model/selection/noteSelectionState.ts";
import type { Roll } from "../interactionOptions.ts";
import { visibleNoteAt } from "../rollAreas.ts";
import { noteContentKey, selectNotesByKeys } from "./noteKeys.ts";
import type { Stroke } from "./stroke.ts";

/** Deletes each note that it crosses. The others that were selected stay so. */
export function createEraseStroke(roll: Roll): Stroke {
  const keptKeys = new Set(readSelectedNotes().notes.map(noteContentKey));
  const erasingKeys = new Set<string>();
  let hasDeleted = false;

  return {
    visit(point, at, { queue, ...stroke }) {
      const { notes, toolNotes } = roll.read();
      const note = visibleNoteAt(point, notes, roll.view());
      const key = note && noteContentKey(note);
      const address = note && noteAddressesById(readProjectionSnapshot()).get(note.id);
      if (!key || !address || erasingKeys.has(key)) return;
      // Marked before the queued deletion runs, since the steps of one move can hit the same note
      // several times while it is still in the list.
      erasingKeys.add(key);
      queue(async () => {
        if (await toolNotes.remove(address, { point: at, ...stroke })) {
          hasDeleted = true;
          keptKeys.delete(key);
        } else {
          // A note that wasn't deleted can be tried again when the stroke next crosses it.
          erasingKeys.delete(key);
        }
      });
    },
    finish() {
      if (hasDeleted) selectNotesByKeys(keptKeys, noteContentKey);
    },
  };
}
