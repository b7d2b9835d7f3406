import {
  consumeDriverProducerHandoff,
  type DevelopmentDiagnosticConfig,
  emitStudioDiagnostic,
  registerDiagnosticBridge,
  reportDiagnosticToCrashReports,
  resolveDevelopmentDiagnosticConfig,
} from "../diagnostics/index.ts";
import type { Studio } from "./studio.ts";
import { isTrustedRendererWebContents } from "./trustedSender.ts";

/** Takes in the page's diagnostic events, and shows them to the development tools when there are any. */
export async function openDiagnosticBridge({ desktop }: Studio): Promise<void> {
  registerDiagnosticBridge({
    requests: desktop.requests,
    isTrustedSender: isTrustedRendererWebContents,
    config: await findForwardingConfig(desktop.app.isPackaged, process.env),
    onEvent(event) {
      emitStudioDiagnostic(event);
      reportDiagnosticToCrashReports(event);
    },
  });
}

async function findForwardingConfig(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): Promise<DevelopmentDiagnosticConfig | null> {
  const configured = resolveDevelopmentDiagnosticConfig(isPackaged, environment);
  if (configured) return configured;
  const handedOver = await consumeDriverProducerHandoff(isPackaged, environment, process.platform).catch(() => null);
  // Told to the processes started from here, which have no hand-off of their own.
  if (handedOver) environment.RAVO_DRIVER_DIAGNOSTICS_BRIDGE = "1";
  return handedOver;
}
