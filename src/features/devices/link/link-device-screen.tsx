/*
 * Shows a link code on the new device and polls until the other device has answered. `useLink`
 * starts the link in `linking.newDevice` and keeps the code, the error and the stuck flag in its
 * own state, while the digits, the session tag and the poll count are read from `newDevice`
 * through `useApp`. The page closes once `isDone` turns true there, not when the polling loop
 * returns. Leaving the page or asking for a new code aborts the loop and cancels the link.
 */
import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { logError } from "#platform/log-error.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { CopyCode } from "../copy-code.tsx";
import { openMove } from "../move/open-move.ts";
import type { LinkWhere } from "./device-link.ts";
import styles from "./link.module.css";
import { LinkFailure } from "./link-failure.ts";

/**
 * Slept before each poll, the first one included. The time that the polls themselves take comes on
 * top of the 90 seconds.
 */
const pollPause = 2000;
/** After 90 seconds something may be wrong. */
const patience = 45;

interface Waiting {
  /** What the code says. */
  payload?: string | undefined;
  /**
   * May pass: the next poll that goes through clears it.
   */
  error?: string | undefined;
  stuck: boolean;
}

/** On a device that has no account, or is to come back to it: shows the code that the account's other device scans, and waits for its answer. */
export function LinkDeviceScreen({ along, close }: LinkWhere & PageProps) {
  const { payload, error, stuck, regenerate } = useLink({ along });
  const { code, isDone, polls, status, tag } = useApp(({ linking: { newDevice } }) => ({
    code: newDevice.linkCode,
    isDone: newDevice.isDone({ along }),
    polls: newDevice.linkPolls,
    status: newDevice.linkStatus,
    tag: newDevice.linkTag,
  }));
  const here = usePlace();
  // Watches the app's state, so a link that is already done when the page opens closes it too.
  useEffect(() => {
    if (!isDone) return;
    // The chats are on their way, and the words are still missing.
    if (here.app.linking.move.current) void openMove(here);
    // Runs with or without a move; `openMove` above is not waited for.
    close();
  }, [close, here, isDone]);
  return (
    <PageScaffold column="words" appBar={<VelmuraAppBar title="Link to your other device" home={false} />}>
      <div className={styles.page}>
        <GlassCard inset="16px 18px" radius={16}>
          <div className={styles.how}>
            <Text as="h2">Scan this from your other device</Text>
            <Text as="p">
              On your other device: Settings → Account → Linked devices → Link a new device, then point it at
              this code.
            </Text>
            <Text as="p">
              If this device takes the other one’s place, choose “Move to a new device” there: your chats come
              along.
            </Text>
          </div>
        </GlassCard>
        {payload && (
          <>
            <VelmuraQr data={payload} size={240} testId="link-qr" />
            <CopyCode code={payload} />
          </>
        )}
        {payload && code && (
          <div className={styles.confirm}>
            <Text as="h2">Confirmation code</Text>
            <Text as="p" verbatim className={styles.digits} data-testid="link-code">
              {code}
            </Text>
            <Text as="p">Your other device will ask you to confirm these digits.</Text>
          </div>
        )}
        <div className={styles.status} role="status" data-failed={error !== undefined}>
          {!error && !stuck && <ProgressRing size={16} stroke={2} />}
          <Text>
            {error ??
              (stuck
                ? "Still waiting — make sure both devices are online and that you scanned THIS code. Tap Regenerate for a fresh code."
                : "Waiting for your other device…")}
          </Text>
        </div>
        {tag !== undefined && (
          <Text as="p" slots={[tag, polls]} className={styles.session}>
            {"Session {0}  ·  checked {1}×"}
          </Text>
        )}
        {!error && status && (
          <Text as="p" className={styles.quiet}>
            {status}
          </Text>
        )}
        {(stuck || error !== undefined) && (
          <VelmuraButton label="Regenerate code" icon="refresh" kind="secondary" onPressed={regenerate} />
        )}
        <div className={styles.note}>
          <Icon name="lock" size={16} />
          <Text as="p">
            The link key lives only in this QR — it never touches the network. The relay only ever sees
            ciphertext.
          </Text>
        </div>
      </div>
    </PageScaffold>
  );
}

/** Shows a code for as long as the page is there, and asks for its answer every two seconds. */
function useLink({ along }: LinkWhere): Waiting & { regenerate: () => void } {
  const app = useAppState();
  // Counts the regenerations. It is a dependency of the effect below, so raising it ends the old
  // loop and starts a new one, and anything above 0 asks for a fresh code.
  const [codes, setCodes] = useState(0);
  const [waiting, setWaiting] = useState<Waiting>({ stuck: false });
  useEffect(() => {
    const { clock, linking, log } = app;
    // Belongs to one run of the effect, not to the page. Once aborted, `change` does nothing, so a
    // late answer for an old code can't overwrite the state of the new one.
    const over = new AbortController();
    const change = (changed: Partial<Waiting>) =>
      over.signal.aborted || setWaiting((before) => ({ ...before, ...changed }));

    // A `LinkFailure` carries a sentence for the user and isn't logged here. Anything else is
    // logged and shown in general words. Both set `stuck`, which brings up the button for a new
    // code.
    function fail(error: unknown): void {
      if (!(error instanceof LinkFailure)) logError(log, "link_fail", error);
      const why = error instanceof LinkFailure ? error.message : "Linking failed — regenerate and rescan.";
      change({ stuck: true, error: why });
    }

    async function wait(): Promise<void> {
      // Cleared before the wait for the new code, so that the old QR isn't scanned in the
      // meantime.
      change({ payload: undefined, error: undefined, stuck: false });
      // If this throws, no polling starts, and the `catch` on `wait()` shows the failure.
      change({ payload: await linking.newDevice.beginDeviceLink({ along, fresh: codes > 0 }) });
      for (let ticks = 1; !over.signal.aborted; ticks++) {
        await clock.sleep(pollPause);
        // Looked at again because the page may have gone during the sleep, and its link is
        // cancelled then.
        if (over.signal.aborted) return;
        if (ticks === patience) change({ stuck: true });
        // A quiet poll takes back the error but not `stuck`. If tick 3 fails with `goesOn` and
        // tick 4 goes through, the page says "Still waiting" and keeps the button.
        try {
          if (await linking.newDevice.pollDeviceLink()) return log("device", "link_nav_home");
          change({ error: undefined });
        } catch (error) {
          // Only a failure marked `goesOn` leads to another poll with this code. After any other
          // the loop ends, and the user has to regenerate.
          fail(error);
          if (!(error instanceof LinkFailure && error.goesOn)) return;
        }
      }
    }

    void wait().catch(fail);
    // Aborts first, so that nothing which comes of cancelling still reaches the state.
    return () => {
      over.abort();
      linking.newDevice.cancelDeviceLink();
    };
  }, [along, app, codes]);
  return { ...waiting, regenerate: () => setCodes((before) => before + 1) };
}
