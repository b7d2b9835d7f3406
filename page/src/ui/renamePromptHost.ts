import { defineStorePort } from "../store/storePort.ts";

export interface RenameRequest {
  readonly title: string;
  /** Names the field, and stands in it while it is empty. */
  readonly label?: string;
  readonly initialValue: string;
  /** What is wrong with the name, which comes without the blanks around it. An empty one isn't asked about. */
  readonly validate?: (name: string) => string | null | undefined;
  readonly allowEmpty?: boolean;
}

/** Asks for another name; null when the user has thought better of it. */
export const renamePromptHost = defineStorePort<{
  request(request: RenameRequest): Promise<string | null>;
}>("renamePromptHost", "workspace/RenameModal");

/** Fails while there is no workspace that could ask. */
export const requestRename = async (request: RenameRequest): Promise<string | null> =>
  renamePromptHost.read().request(request);
