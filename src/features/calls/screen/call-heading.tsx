/*
 * Draws the heading of a call between two: portrait, title, and one status line that holds either
 * words or a running time. The call's phase decides most of it, and settings and engine state are
 * read in a single selection beside it. The component keeps no state of its own. CallOverlay hands
 * in the name and whether a picture is showing, and the portrait gives way to that picture.
 */
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { ScallopClipper } from "#ui/avatars/scallop.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { siteSettingsAction } from "#ui/site-settings.ts";
import { Text } from "#ui/text/text.tsx";
import type { CallSession } from "../engine/call-session.ts";
import { isIdentityShown } from "../ringing/caller-name.ts";
import styles from "./call-heading.module.css";
import { statusOf } from "./call-words.ts";
import { useElapsed } from "./elements/elapsed.ts";

interface CallHeadingProps {
  /**
   * CallHost passes a shallow copy of the engine's call, so a field set on it here wouldn't reach
   * the engine.
   */
  call: CallSession;
  /** None where the other side may not be named, or isn't known. */
  name: string | undefined;
  /** The other side's video or screen stands in the place of their avatar. */
  overPicture: boolean;
}

/** Whom the call is with, and how it stands. */
export function CallHeading({ call, name, overPicture }: CallHeadingProps) {
  const app = useAppState();
  // Calm mode or low power alone is enough to keep the avatar from breathing. The identity check
  // is shown as words only while the call is incoming.
  const { status, refused, hidden, calm, spares } = useApp((app) => ({
    status: statusOf(call, app.calls.engine),
    refused: app.calls.engine.cameraRefused,
    hidden: !isIdentityShown(app, call),
    calm: app.settings.calmMode,
    spares: app.power.lowPowerEffective,
  }));
  const { phase } = call;
  const active = phase === "active";
  // Covers each phase before the call connects, incoming too, and turns on the rings and the dots.
  const waits = !active && phase !== "ended";
  // Without a start there is no time to count. Status words and timer exclude each other: the
  // words show just while this is undefined.
  const elapsed = useElapsed(active ? call.connectedAt : undefined, !call.reconnecting);
  return (
    <div
      className={styles.heading}
      // Otherwise only the status would be said, and not whose call it is.
      role={phase === "incoming" ? "alert" : undefined}
      data-over-picture={overPicture}
      data-calm={calm}
      data-asks={call.peerAsksVideo || call.peerAsksRecording}
    >
      {!overPicture && (
        <div className={styles.portrait}>
          {waits && [0, 1, 2].map((ring) => <span key={ring} className={styles.ring} />)}
          <span className={styles.avatar} data-breathes={active && !calm && !spares}>
            {name === undefined ? <Emblem /> : <Avatar of={call.peer} size={128} />}
          </span>
        </div>
      )}
      <Text as="h1" maxLines={1} verbatim={name !== undefined} className={styles.title}>
        {name ?? "Velmura call"}
      </Text>
      <div className={styles.status} data-phase={phase} data-testid="call-status">
        {/* A screen reader says each change of the status, but not each second. */}
        <span role="status">{elapsed === undefined && <Text>{status}</Text>}</span>
        {elapsed !== undefined && (
          <Text verbatim role="timer">
            {elapsed}
          </Text>
        )}
        {waits && (
          <span className={styles.dots} aria-hidden="true">
            {[0, 1, 2].map((dot) => (
              <span key={dot} />
            ))}
          </span>
        )}
      </div>
      {refused && (
        <div className={styles.refused}>
          <VelmuraButton label="Open Settings" onPressed={siteSettingsAction(app).run} />
        </div>
      )}
      {phase === "incoming" && hidden && <Text className={styles.hidden}>Identity hidden</Text>}
    </div>
  );
}

/**
 * Stands in for the avatar when there is no name, at the same 128 size, so that the portrait keeps
 * its dimensions.
 */
function Emblem() {
  return (
    <ScallopClipper size={128}>
      <span className={styles.emblem}>
        <Icon name="phoneLocked" size={52} />
      </span>
    </ScallopClipper>
  );
}
