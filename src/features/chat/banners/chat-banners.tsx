/*
 * Stacks the strips that can stand between a chat's header and its messages. ChatBanners reads
 * most of the conditions in one selector and hands the results down, while the pin strips are
 * mounted in every chat and decide for themselves whether to draw. Two strips do work of their own
 * while mounted: the status pill runs a timer, and the connection banner starts a probe.
 */
import { useEffect, useState } from "react";
import { GroupCallBanner } from "#features/calls/group/screen/group-call-banner.tsx";
import { turnedAwayTitles } from "#features/messaging/connection/relay-connection.ts";
import { type Conversation, isFocus } from "#records/conversation.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tr } from "#ui/language/tr.ts";
import { Text } from "#ui/text/text.tsx";
import { useVisitState } from "../visit-scope.tsx";
import { archivedBy, connectionText } from "./banner-texts.ts";
import styles from "./chat-banners.module.css";
import { GroupPinsStrip, PinnedBar } from "./pin-strips.tsx";

const statusShownFor = 4000;

/** The strips between the header and the messages. */
export function ChatBanners() {
  const { conversation } = useVisitState();
  // The connection counts as away only when connectedMode is on and the channel isn't joined; with
  // the mode off, a missing channel raises no banner.
  const { status, encryption, organisation, away } = useApp((app) => ({
    status: app.handles.statusOf(conversation.contact.accountId),
    // A notebook has no other end.
    encryption: app.settings.showE2eBanner && !isFocus(conversation.contact),
    organisation: archivedBy(app, conversation),
    away: app.settings.connectedMode && !app.connection.channelJoined,
  }));
  const { id } = conversation.contact;
  return (
    <div className={styles.banners}>
      {status !== undefined && <VezePill key={id} status={status} testId={`veze_${id}`} />}
      {encryption && <EncryptionBanner conversation={conversation} />}
      {organisation !== undefined && <ArchivedBanner organisation={organisation} />}
      {away && <ConnectionBanner />}
      {conversation.group && <GroupCallBanner gid={conversation.group.id} />}
      <GroupPinsStrip conversation={conversation} />
      <PinnedBar conversation={conversation} />
    </div>
  );
}

/** The other side's status line, for the first moments of a visit. */
function VezePill({ status, testId }: { status: string; testId: string }) {
  const { clock } = useAppState();
  // ChatBanners keys the pill by contact id, so another chat mounts a new one with its own four
  // seconds. A new status in the same chat doesn't start the time again.
  const [over, setOver] = useState(false);
  useEffect(() => {
    const timer = clock.after(statusShownFor, () => setOver(true));
    return () => timer.stop();
  }, [clock]);
  return (
    <div className={styles.fold} data-over={over} data-testid={testId}>
      <div>
        <div className={styles.veze}>
          <Icon name="chatBubble" size={13} />
          <Text slots={[status]} maxLines={1}>
            {"Veze · {0}"}
          </Text>
        </div>
      </div>
    </div>
  );
}

function EncryptionBanner({ conversation }: { conversation: Conversation }) {
  // An explicit false picks the classical wording. While the answer is undefined, the ordinary
  // text stands.
  const classical = useApp(
    ({ sessions }) => sessions.postQuantumWith(conversation.contact.accountId) === false,
  );
  const lang = useLang();
  // Translated one by one and joined afterwards, so the result goes to Text as verbatim.
  const sentences = [
    tr(classical ? "e2e_banner_classical" : "e2e_banner"),
    "This can be hidden from Settings → Experience → Chat.",
  ];
  return (
    <div className={styles.encryption}>
      <Icon name="lock" size={13} />
      <Text verbatim>{sentences.map((sentence) => lang.tx(sentence)).join(" ")}</Text>
    </div>
  );
}

function ArchivedBanner({ organisation }: { organisation: string }) {
  // The name goes in by split and join, which take it literally. With String.replace, a "$&" in an
  // organisation's name would be read as a pattern.
  const text = useLang().tx("Messages in this chat are kept in an archive by {org}.");
  return (
    <div className={styles.archived} data-testid="chat-archived-banner">
      <Icon name="inventory2" size={13} />
      <Text verbatim>{text.split("{org}").join(organisation)}</Text>
    </div>
  );
}

function ConnectionBanner() {
  const app = useAppState();
  const { turnedAway, verdict } = useApp(({ connection }) => ({
    turnedAway: connection.turnedAway,
    verdict: connection.reachVerdict,
  }));
  // Probes once per mount, so again each time the banner comes back. The outcome is read through
  // the selector above, and while the verdict is undefined connectionText falls back to its
  // reconnecting line.
  useEffect(() => {
    app.aside("reach_probe_fail", app.connection.probeReachability());
  }, [app]);
  // Being turned away wins over any verdict: its title replaces the probe's text, and a warning
  // replaces the ring that suggests progress.
  return (
    <div className={styles.connection} role="status">
      {turnedAway ? <Icon name="warning" size={13} /> : <ProgressRing size={12} stroke={1.6} />}
      <Text>{turnedAway ? turnedAwayTitles[turnedAway] : connectionText(verdict)}</Text>
    </div>
  );
}
