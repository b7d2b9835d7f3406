import { irrevertibleToolResults } from "../results/ephemeralResults.ts";
import { defineUnbuiltTool } from "../unbuiltTool.ts";

export const transportToolResults = irrevertibleToolResults("Transport commands are ephemeral and non-revertible.", [
  "transport.control",
]);

export const setTransportToolEntry = defineUnbuiltTool("set_transport", transportToolResults);
