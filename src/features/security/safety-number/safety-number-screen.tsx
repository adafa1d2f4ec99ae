/*
 * Shows the safety number of one conversation and lets the user mark the peer as verified or take
 * that back. The peer's account id leads to everything else: the app state gives the name, the
 * verified mark and any refused signing key, and useSafetyNumber computes the number. While that
 * runs a ring is shown, then either the number with its button or a card that says why there is
 * none.
 */
import { safetyNumber } from "#crypto/identity/safety-number.ts";
import type { Conversation } from "#records/conversation.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { GradientButton, GradientOutlineButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { Text } from "#ui/text/text.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { useAction } from "#ui/use-action.ts";
import { useRead } from "#ui/use-read.ts";
import styles from "./safety-number-screen.module.css";

/** Shows the number that two people compare, to be sure that nobody stands between them. */
export function SafetyNumberScreen({ conversation }: { conversation: Conversation }) {
  const { contacts } = useAppState();
  const peer = conversation.contact.accountId ?? "";
  // Reads these through useApp, so that the page follows a change of the keys or of the mark while
  // it is open.
  const { name, refused, verified } = useApp(({ contacts, peerKeys, rows }) => ({
    refused: rows.falseSigningKeys.has(peer),
    name: contacts.contactDisplay(conversation.contact),
    verified: peerKeys.isVerified(peer),
  }));
  const { busy, value: number } = useSafetyNumber(peer);
  // One action serves both buttons: true marks the peer as verified, false clears the mark.
  const mark = useAction((on: boolean) => contacts.setVerified(peer, on));
  // A refused signing key is looked at before the mark, so neither button is offered then, even to
  // a user who had verified the peer earlier.
  return (
    <PageScaffold column="words" appBar={<VelmuraAppBar title="Verify safety number" />}>
      <div className={styles.page}>
        <IconOrb name={verified ? "verifiedUser" : "shieldOutlined"} size={80} />
        <Text as="h2" verbatim>
          {name}
        </Text>
        <Text as="p" aria-live="polite">
          {verified
            ? "You marked this conversation verified."
            : "Compare this number with your :Handle on a channel you both trust — in person, or a call you recognise. If it matches on both devices, no one is in the middle."}
        </Text>
        {busy && <ProgressRing size={28} label="Loading…" />}
        {!busy && !number && <NoNumber />}
        {!busy && number && (
          <div className={styles.known}>
            <NumberCard number={number} verified={verified} />
            {refused ? (
              <Text as="p">
                Velmura refused their signing key, since it does not fit what they sign. Until it does, this
                conversation cannot be marked as verified.
              </Text>
            ) : verified ? (
              <GradientOutlineButton label="Clear verification" icon="close" onTap={() => mark.run(false)} />
            ) : (
              <GradientButton label="Mark as verified" icon="check" onTap={() => mark.run(true)} />
            )}
          </div>
        )}
      </div>
    </PageScaffold>
  );
}

/** Computed again when the peer's keys change, or the user would vouch for keys whose number they never saw. */
function useSafetyNumber(peer: string) {
  const app = useAppState();
  // Joins the keys' state into one string, which compares by value. When the peer's post-quantum
  // key arrives, the end turns from "false" to "true", and the changed string makes useRead
  // compute again.
  const keys = useApp(
    ({ peerKeys }) => `${peerKeys.peerIdKeys.get(peer)} ${peerKeys.peerPqSigningKeys.has(peer)}`,
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: other keys have another number
  return useRead(() => app.peerKeys.computeSafetyNumber(peer), [app, keys, peer]);
}

/**
 * Takes the plain digits; the grouping is added for display alone. The raised card and the green
 * edge show that the user has verified the number.
 */
function NumberCard({ number, verified }: { number: string; verified: boolean }) {
  const { border, green } = useTheme().tokens;
  return (
    <GlassCard inset="20px 8px" radius={14} raised={verified} edge={verified ? green : border}>
      <Text as="div" verbatim selectable className={styles.number} data-testid="safety-number">
        {safetyNumber.format(number)}
      </Text>
    </GlassCard>
  );
}

/**
 * Stands in when the computation has ended without a number, not while it is still running.
 */
function NoNumber() {
  return (
    <GlassCard inset={16} radius={14}>
      <div className={styles.none}>
        <Icon name="hourglassBottom" />
        <Text as="p">
          The safety number appears once Velmura has their identity key — connect to the internet and open
          this screen again.
        </Text>
      </div>
    </GlassCard>
  );
}
