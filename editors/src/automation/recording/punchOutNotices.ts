import { createEventChannel } from "@corvane/page/store";

/** Heard by the workspace. A control shows that its lane is off only by a paler dot. */
export const punchOutNotices = createEventChannel<string>("automationPunchOutNotices");

export const tellPunchOut = (): void =>
  punchOutNotices.emit(
    "You have moved an automated control, so its automation is off. Click the small dot on the control to switch it on again.",
  );
