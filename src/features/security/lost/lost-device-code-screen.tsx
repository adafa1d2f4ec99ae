/*
 * Shows the code with which a lost device can be reported from elsewhere, and lets this device
 * report all the others or cancel a report. The card reads the code by itself once it is drawn,
 * and again when its place changes. The two buttons run plain functions through `useAction`, which
 * also tells them when they are busy. Both functions ask the user first where that is needed, and
 * both look whether the place is gone before they show their long snack.
 */
import { useEffect, useState } from "react";
import { websiteOf } from "#build";
import { useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientButton, TextButton } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { WordsMissing } from "../words/words-note.tsx";
import { askToCancelLost } from "./cancel-lost-flow.ts";
import styles from "./lost-device-code-screen.module.css";
import { reportSentence } from "./report-sentence.ts";

/** What comes of a report takes a while to read. */
const duration = 9000;

export function LostDeviceCodeScreen() {
  // Without a website in the build there is no page to report on, so the text sends the user to a
  // new device instead.
  const site = websiteOf(useAppState().program.build);
  return (
    <SettingsFrame title="Lost-device code">
      <div className={styles.page}>
        <IconOrb name="phonelinkErase" size={64} />
        <Text as="h2">If a device is ever lost</Text>
        {site ? (
          <Text as="p" slots={[`${site}/support.html`]}>
            {
              "Report it at {0} with your Account ID and this code. The lost device is cut off from your account at once, every device of yours is told, and 48 hours later it erases itself without showing anything, after trying to back up your chats, encrypted. Until then the report can be cancelled from a device you still have, with your Velmura PIN. Restore them on a new device with your 12 words and your PIN."
            }
          </Text>
        ) : (
          <Text as="p">
            Sign in on a new device with your 12 words and your PIN, and report it from there. The lost device
            is cut off from your account at once, and 48 hours later it erases itself without showing
            anything, after trying to back up your chats, encrypted. Until then the report can be cancelled
            with your Velmura PIN. Restore your chats on a new device with your 12 words and your PIN.
          </Text>
        )}
        <CodeCard />
        <Text as="h3">Still have another device?</Text>
        <Text as="p">
          Report from here instead: every other device of this account erases itself as soon as it hears of
          the report, and this one is left alone.
        </Text>
        <Actions />
      </div>
    </SettingsFrame>
  );
}

function CodeCard() {
  const here = usePlace();
  // The object around the code keeps two cases apart: undefined means that it is still being read
  // and shows the ring, `{ code: undefined }` that it was read and this device has none. A bare
  // string would merge them.
  const [read, setRead] = useState<{ code: string | undefined }>();
  useEffect(() => {
    attempt(here, async () => setRead({ code: await here.app.lost.lostDeviceCode() }));
  }, [here]);
  return (
    <SurfaceCard inset={16}>
      <div className={styles.card}>
        <Text as="h3">Your lost-device code</Text>
        {!read && <ProgressRing size={22} label="Loading…" />}
        {read && !read.code && <Text as="p">No recovery phrase on this device.</Text>}
        {read?.code && (
          <Text verbatim selectable className={styles.code} data-testid="lost-device-code">
            {read.code}
          </Text>
        )}
        <Text as="p">
          Write it down with your 12 words. It is the same on every device of this account, and anyone with it
          and your Account ID can erase your devices, so keep it off your devices. It cannot read or restore
          anything.
        </Text>
      </div>
    </SurfaceCard>
  );
}

function Actions() {
  const here = usePlace();
  // Two actions rather than one, so that a report under way doesn't show the cancel button as
  // busy, nor the other way round.
  const report = useAction(() => reportOthers(here));
  const cancel = useAction(() => cancelReport(here));
  return (
    <>
      <GradientButton
        label="Report my other devices lost"
        icon="arrowForward"
        busy={report.busy}
        onTap={report.run}
      />
      <TextButton label="I found it: cancel a report" busy={cancel.busy} onPressed={cancel.run} />
    </>
  );
}

async function reportOthers(here: Place): Promise<void> {
  // The last sentence of the body is what the tests call the "slow" lane: the word of a device
  // that joined less than 72 hours ago only cuts the others off, which leaves 48 hours to cancel.
  const sure = await velmuraConfirm(here, {
    icon: "phonelinkErase",
    title: "Report my other devices lost?",
    body: "Every OTHER device signed in to this account erases itself as soon as it hears of the report: one that is online with Velmura open hears at once, or within 15 minutes if it is locked; any other device, the next time Velmura is opened on it, before its PIN. Each tries to back up its chats first, encrypted. This device is not touched. If you still have one of them, it erases too. If this device joined your account in the last 72 hours, they are cut off at once and erase 48 hours later instead.",
    extra: here.app.devices.linkedWithoutWords && <WordsMissing />,
    confirmLabel: "Report lost",
    danger: true,
  });
  if (!sure) return;
  const report = await here.app.lost.reportOtherDevicesLost();
  // A string is what went wrong, an object is the report that was made. If the user has left the
  // screen meanwhile, only the sentence is dropped; the report stands.
  if (typeof report === "string") tellOutcome(here, report);
  else if (!here.gone) showVelmuraSnack(here, reportSentence(report), { duration });
}

async function cancelReport(here: Place): Promise<void> {
  // Calls `askToCancelLost` rather than `runCancelLostFlow`, which would show its own shorter
  // sentence. False needs no message here, since what went wrong was told there.
  if (!(await askToCancelLost(here)) || here.gone) return;
  const outcome = "Any open report is cancelled. A device that already erased itself stays erased.";
  showVelmuraSnack(here, outcome, { duration });
}
