/*
 * Shows a change that waits for approval, with its summary, its details as a list and a button for
 * each answer. It keeps no state of its own: a press only hands the answer to the caller.
 */
import { Button } from "@corvane/page/ui";
import type { OperationConfirmationRequest } from "../../tools/ports/operationConfirmations.ts";
import { ActivityStatusRow } from "../transcript/activity/ActivityStatusRow.tsx";

type Answer = (stepId: string, payloadFingerprint: string) => void;

interface DestructiveConfirmationCardProps {
  /**
   * The fingerprint goes back with the step's id in either answer, so the caller can tell which
   * payload the user has seen.
   */
  readonly request: Pick<OperationConfirmationRequest, "stepId" | "payloadFingerprint" | "classification">;
  readonly onApprove: Answer;
  readonly onReject: Answer;
  readonly defaultExpanded?: boolean;
}

/** More would push what is written above them out of view. */
const DETAILS_SHOWN_AT_ONCE = 5;

/** A change that waits for the user's word. */
export function DestructiveConfirmationCard({
  request,
  onApprove,
  onReject,
  ...rest
}: DestructiveConfirmationCardProps) {
  // Five details start open and six start closed, unless the caller passes "defaultExpanded",
  // which is spread later and so wins.
  const { stepId, payloadFingerprint, classification } = request;
  return (
    <ActivityStatusRow
      defaultExpanded={classification.details.length <= DETAILS_SHOWN_AT_ONCE}
      {...rest}
      status="awaiting_confirmation"
      testId="destructive-confirmation"
      summary={classification.summary}
      details={
        <ul className="confirmation-details">
          {classification.details.map((detail, index) => (
            <li key={index}>{detail}</li>
          ))}
        </ul>
      }
      actions={
        <>
          <Button data-answer variant="ghost" onClick={() => onReject(stepId, payloadFingerprint)}>
            Reject
          </Button>
          <Button data-answer onClick={() => onApprove(stepId, payloadFingerprint)}>
            Approve
          </Button>
        </>
      }
    />
  );
}
