/*
 * Chooses the cover that hides the app while the device is held, from three values of the app's
 * state. A block goes before a lost report, and a report before a request to join, so that one
 * cover at most is drawn. Each cover also offers the way out through `SomebodyElse`, and the two
 * that can still end well add a button of their own.
 */
import { readTime } from "#core/json.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { plainWhen } from "#ui/language/time-labels.ts";
import { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";
import { Cover } from "../gates/cover.tsx";
import { runCancelLostFlow } from "../lost/cancel-lost-flow.ts";
import { SomebodyElse } from "../sign-in/somebody-else.tsx";

/** While the relay doesn't admit this device: it is blocked, was reported lost, or waits to be let in. */
export function HeldCover() {
  const { blocked, eraseAt, request } = useApp(({ connection, devices }) => ({
    blocked: devices.deviceBlocked,
    eraseAt: connection.eraseAt,
    request: devices.approvalRequest,
  }));
  if (blocked) return <Blocked />;
  // Compared with undefined, so that an `eraseAt` of 0 would still count as a report. Without a
  // request either, nothing is drawn and the app lies open.
  if (eraseAt === undefined) return request && <AwaitingApproval until={readTime(request.until)} />;
  return <ReportedLost eraseAt={eraseAt} />;
}

/**
 * Has no button that undoes the block, unlike the other two covers.
 */
function Blocked() {
  const why =
    "It was blocked from the account on another device of the account’s owner. It receives nothing more.";
  return (
    <Cover icon="block" danger title="This device was blocked" paragraphs={[why]}>
      <SomebodyElse />
    </Cover>
  );
}

function ReportedLost({ eraseAt }: { eraseAt: number }) {
  const here = usePlace();
  // Once the report is cancelled this cover is gone, so that is told on what lies below it.
  const cancel = useAction(() => runCancelLostFlow(here, { doneAt: new Place(here.app) }));
  const why = `It is cut off from the account and erases itself on ${plainWhen(eraseAt)}, unless the report is cancelled. If this is your device, cancel it with your Velmura PIN.`;
  return (
    <Cover icon="phonelinkErase" danger title="This device was reported lost" paragraphs={[why]}>
      <GradientButton label="Cancel the report" busy={cancel.busy} onTap={cancel.run} />
      <SomebodyElse />
    </Cover>
  );
}

/**
 * `until` is undefined when the request's time can't be read, and the text then names the span of
 * 72 hours instead of a date.
 */
function AwaitingApproval({ until }: { until: number | undefined }) {
  const { devices } = useAppState();
  // If the PIN was changed while the device waited, this check opens the PIN sheet above the
  // cover.
  const check = useAction(() => devices.checkApprovalNow());
  const paragraphs = [
    "This account lets a new device in only when another of its devices approves it. Open Velmura on a device already on the account and tap Approve.",
    until === undefined
      ? "If nobody answers within 72 hours, this device joins by itself."
      : `If nobody answers, this device joins by itself on ${plainWhen(until)}.`,
  ];
  return (
    <Cover icon="howToReg" title="Waiting for approval" paragraphs={paragraphs}>
      <GradientButton label="Check now" icon="refresh" busy={check.busy} onTap={check.run} />
      <SomebodyElse />
    </Cover>
  );
}
