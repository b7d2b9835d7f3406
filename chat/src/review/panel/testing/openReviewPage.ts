import { join } from "node:path";
import { openChatPage } from "../../../views/provider/testing/openChatPage.ts";

/** The changes panel over the real store, with an agent that has changed a song in three turns. */
export const openReviewPage = () => openChatPage([], join(import.meta.dirname, "reviewPage"));
