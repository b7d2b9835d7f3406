import { defineStorePort } from "../store/storePort.ts";

export interface ConfirmRequest {
  readonly title: string;
  /** What would be lost: it begins the explanation, in a stronger ink. */
  readonly subject?: string;
  readonly explanation: string;
  /** The two buttons say what happens. The safe one has the focus. */
  readonly keepLabel: string;
  readonly loseLabel: string;
}

/** Asks before something is lost; false when the user has thought better of it. */
export const confirmPromptHost = defineStorePort<{
  request(request: ConfirmRequest): Promise<boolean>;
}>("confirmPromptHost", "workspace/ConfirmModal");

/** The page goes on meanwhile: look again afterwards whether there is still something to lose. */
export const requestConfirm = async (request: ConfirmRequest): Promise<boolean> =>
  confirmPromptHost.read().request(request);
