import { createEventChannel } from "@corvane/page/store";

/** Heard by the workspace. A fader shows that its lane is off only by a paler dot, and a knob of the synthesizer not at all. */
export const punchOutNotices = createEventChannel<string>("automationPunchOutNotices");

export const tellPunchOut = (): void =>
  punchOutNotices.emit(
    "You have moved an automated control, so its automation is off. To have it back, undo, or show the track's automation lanes and press “Disabled” there.",
  );
