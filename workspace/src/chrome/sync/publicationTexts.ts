import { isServiceHere } from "@corvane/page/desktop";

interface PublicationTexts {
  /** What a project that isn't published lacks. */
  readonly offer: string;
  readonly done: string;
}

const AT_HOSTED_SERVICE: PublicationTexts = {
  offer:
    "This project is stored on this device only. Publish to the cloud to back up your work and open it on other devices.",
  done: "Project published to the cloud. Its chats from before stay on this device.",
};

/** What is published there lies on the same disk, and would be lost with it. */
const AT_OWN_SERVICE: PublicationTexts = {
  offer:
    "This project is stored on this device only. Your service runs here, too, so publishing is no backup. For one, ask the agent for a project bundle, or copy the studio's data folder as the user manual says, and keep it elsewhere.",
  done: "Project published to the service on this computer. That is no backup.",
};

export const publicationTexts = (serviceBaseUrl?: string): PublicationTexts =>
  isServiceHere(serviceBaseUrl) ? AT_OWN_SERVICE : AT_HOSTED_SERVICE;
