import { z } from "zod";
import { accountContracts } from "./accountRoutes.ts";
import { apiContract } from "./apiContract.ts";
import { chatContracts } from "./chatRoutes.ts";
import { acknowledgementSchema } from "./commonSchemas.ts";
import { projectContracts } from "./projectRoutes.ts";
import { publicationContracts } from "./publicationRoutes.ts";

/** Everything that the studio asks of the hosted service by plain requests. */
export const apiContracts = {
  projects: projectContracts,
  publication: publicationContracts,
  chats: chatContracts,
  account: accountContracts,
  telemetry: {
    events: apiContract({
      id: "telemetry.events",
      method: "POST",
      route: "/agent/events",
      response: z.object({ success: z.boolean(), stored: z.number(), dropped: z.number().optional() }),
    }),
    analytics: apiContract({
      id: "telemetry.analytics",
      method: "POST",
      route: "/agent/analytics",
      response: z.object({ success: z.boolean() }),
    }),
  },
  support: {
    report: apiContract({
      id: "support.report",
      method: "POST",
      route: "/agent/support/report",
      response: acknowledgementSchema,
    }),
  },
};
