/*
 * Shows the app's own event log and measures how the network reaches the relay. DiagnosticsScreen
 * watches the log for as long as it is open and passes what it has seen to Events, while its
 * buttons copy, share or clear that log. NetworkCard is independent of this: it keeps its own last
 * result and measures only when its button is pressed. Work that ends after the screen has been
 * left must not touch it, hence the checks of here.gone.
 */
import { type ReactNode, useEffect, useState } from "react";
import { measure } from "#net/health/reach-probe.ts";
import type { DiagEvent } from "#storage/event-log.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { attempt } from "#ui/attempt.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { SettingsIconTone } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import type { Colour } from "#ui/theme/colour.ts";
import { useTheme } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./diagnostics-screen.module.css";
import { type Probe, probeText } from "./diagnostics-texts.ts";
import { EventRow } from "./event-row.tsx";
import { copyLog, shareLog } from "./hand-out-log.ts";
import { SafetyModelStatus } from "./safety-model-status.tsx";
import { type LogSeen, watchLog } from "./watch-log.ts";

/** What Velmura has written down about itself in this run, and how this network reaches the relay. */
export function DiagnosticsScreen() {
  const here = usePlace();
  const { netMeter, platform } = here.app.program;
  const { brand } = useTheme().colors;
  // Starts with whole as false, so the list isn't called empty before the log has been read.
  const [seen, setSeen] = useState<LogSeen>({ events: [], whole: false });
  // Serves only to start the effect again. Clearing the log changes neither the place nor the
  // platform, so without this count the watch would not begin anew.
  const [clearings, setClearings] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a log that was cleared is read anew
  useEffect(() => {
    // Each run has its own controller. The cleanup aborts it when the screen closes or the log is
    // cleared, which tells the old watch to stop before the next one starts.
    const watching = new AbortController();
    attempt(here, () => watchLog(platform.eventLog, setSeen, watching.signal));
    return () => watching.abort();
  }, [here, platform, clearings]);

  const copy = useAction(() => copyLog(here));
  const share = useAction(() => shareLog(here));
  const clear = useAction(async () => {
    // The log has to be empty before the count goes up, or the new watch could read the old events
    // again. If clearing throws, neither the count nor the notice follows.
    await platform.eventLog.clear();
    setClearings((count) => count + 1);
    if (!here.gone) showVelmuraSnack(here, "Diagnostics cleared");
  });
  // Shared by Copy, Share and Clear. Without events there is no handler, so after a clearing all
  // three have nothing to act on until something is logged again.
  const usable = ({ busy, run }: typeof copy) => ({
    busy,
    onPressed: seen.events.length > 0 ? run : undefined,
  });

  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="Diagnostics" />}>
      <div className={styles.page}>
        <SettingsIconTone>
          <Card icon="privacyTip" edge={brand}>
            <Text as="p">
              A local record of app actions — no message content, no keys, no names or numbers. Stays on this
              device until you choose to share it.
            </Text>
          </Card>
          <NetworkCard />
          <Card icon="dataUsage">
            <div>
              {netMeter.lines().map((line) => (
                <Text key={line} as="p">
                  {line}
                </Text>
              ))}
            </div>
          </Card>
          <Card icon="shield">
            <SafetyModelStatus />
          </Card>
          <div className={styles.actions}>
            <VelmuraButton label="Copy" icon="contentCopy" {...usable(copy)} />
            <VelmuraButton label="Share" icon="share" kind="secondary" {...usable(share)} />
            <VelmuraButton label="Clear" icon="deleteOutline" kind="secondary" {...usable(clear)} />
          </div>
        </SettingsIconTone>
        <Events {...seen} />
      </div>
    </PageScaffold>
  );
}

/**
 * Rows are keyed by the event's own number and not by their position, so a row keeps its identity
 * when the list grows.
 */
const numberOf = ({ n }: DiagEvent) => String(n);

/**
 * Tells three states apart. Until the log is whole the count stays blank and the rows read so far
 * are shown; a whole log with 12 events says "12 events", and a whole log with none gets the empty
 * text.
 */
function Events({ events, whole }: LogSeen) {
  return (
    <>
      <Text as="p" className={styles.count}>
        {whole ? `${events.length} events` : ""}
      </Text>
      {whole && events.length === 0 ? (
        <Text as="p" className={styles.empty}>
          No events recorded yet.
        </Text>
      ) : (
        <RowsInSight name="Events" items={events} keyOf={numberOf} dividerIndent={0}>
          {(event) => <EventRow event={event} />}
        </RowsInSight>
      )}
    </>
  );
}

function NetworkCard() {
  const here = usePlace();
  // Undefined until something was measured, then either a report or "unreachable".
  const [probe, setProbe] = useState<Probe>();
  const runNetProbe = useAction(async () => {
    const { connection, program } = here.app;
    // An old failure is taken away before a new try, so it isn't mistaken for the new result. A
    // good report stays in view until the next one replaces it.
    if (probe === "unreachable") setProbe(undefined);
    const report = await measure(program.platform, connection.relayUrl);
    // Comes before both the display and the log, so a measurement that ends after the screen was
    // left is recorded nowhere.
    if (here.gone) return;
    // No report means that the relay wasn't reached; it becomes "unreachable" here to differ from
    // undefined, which stands for not measured yet.
    setProbe(report ?? "unreachable");
    // The log gets a shallow copy, so the object held in the card's state isn't the one handed
    // over.
    if (report) here.app.log("net", "quality", { ...report });
    else here.app.log("net", "quality_unreachable");
  });
  return (
    <Card icon="networkCheck">
      <Text as="p" role="status">
        {probeText(probe)}
      </Text>
      {/* The button stays while it turns, or the keyboard would lose its place. */}
      <TipButton
        label="Measure this network"
        className={styles.probe}
        aria-disabled={runNetProbe.busy}
        onClick={() => runNetProbe.run()}
      >
        {runNetProbe.busy ? <ProgressRing size={18} /> : <GradientIcon name="playCircle" size={28} />}
      </TipButton>
    </Card>
  );
}

function Card({ icon, edge, children }: { icon: IconName; edge?: Colour; children: ReactNode }) {
  return (
    <GlassCard inset={14} radius={12} edge={edge}>
      <div className={styles.card}>
        <GradientIcon name={icon} size={20} />
        {children}
      </div>
    </GlassCard>
  );
}
