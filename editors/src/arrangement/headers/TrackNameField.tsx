import { pageLogger } from "@corvane/page/log";
import { updateTrack } from "@corvane/page/project/edit";
import type { TrackRecord } from "@corvane/project-ops";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useWarning } from "../useWarning.ts";

interface TrackNameFieldProps {
  readonly track: TrackRecord;
  /** With each, the field takes the keys. */
  readonly requests: number;
  readonly onClose: () => void;
}

/** Stays open while the track can't have the name. */
export function TrackNameField({ track, requests, onClose }: TrackNameFieldProps) {
  const [nameBefore] = useState(track.name);
  const [name, setName] = useState(nameBefore);
  const field = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  const warn = useWarning();
  useEffect(() => {
    if (requests === 0) return;
    field.current?.focus();
    field.current?.select();
  }, [requests]);

  function close() {
    isDone.current = true;
    onClose();
  }
  async function submit() {
    // Closing the field takes the focus from it, which submits it once more.
    if (isDone.current) return;
    // Who has typed nothing leaves the track the name that others have given it meanwhile.
    if ([nameBefore, track.name].includes(name.trim())) return close();
    isDone.current = true;
    try {
      await updateTrack(track.id, { name });
      close();
    } catch (error) {
      isDone.current = false;
      pageLogger.error("Failed to rename track:", error);
      warn(error, "Failed to rename track");
    }
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "Enter") void submit();
    else if (event.key === "Escape") close();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }
  return (
    <input
      ref={field}
      // biome-ignore lint/a11y/noAutofocus: the user has just asked for it.
      autoFocus
      className="track-name-field"
      aria-label="Track name"
      value={name}
      onChange={({ target }) => setName(target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => void submit()}
    />
  );
}
