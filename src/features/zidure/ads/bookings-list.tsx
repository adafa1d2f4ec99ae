import { useCallback, useEffect, useState } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { SurfaceCard } from "#ui/elements/cards.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Lang } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { webWhen } from "#ui/language/time-labels.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./ads-sheets.module.css";
import type { BookingsPage } from "./bookings.ts";
import { BroadcastBooking } from "./broadcast-booking.ts";
import { broadcastContextLabel } from "./labels.ts";

interface Shown extends Pick<BookingsPage, "err" | "floor"> {
  /** Nothing while it is first asked for. */
  readonly list?: readonly BroadcastBooking[];
}

/** What is booked for a profile. Its owner confirms or discards it here. */
export function BroadcastBookings({ echo }: { echo: PublicEcho }) {
  const here = usePlace();
  const lang = useLang();
  const { bookings } = useAppState().zidure;
  const [{ err, floor, list }, setShown] = useState<Shown>({ floor: 10 });
  const [working, setWorking] = useState<string>();
  const load = useCallback(async () => {
    const { list, ...loaded } = await bookings.broadcastBookings(echo);
    setShown((before) => ({
      ...before,
      ...loaded,
      err: loaded.err,
      ...(loaded.err === undefined && { list }),
    }));
  }, [bookings, echo]);
  useEffect(() => void load(), [load]);

  const { run } = useAction(async (booking: BroadcastBooking, confirms: boolean) => {
    if (confirms && !(await askToConfirm(booking))) return;
    setWorking(booking.id);
    const problem = confirms
      ? await bookings.confirmBroadcast(echo, booking)
      : await bookings.discardBroadcast(echo, booking);
    tellOutcome(here, problem, confirms ? "Confirmed. It runs once Velmura has read it." : "Discarded.");
    await load();
    setWorking(undefined);
  });

  async function askToConfirm(booking: BroadcastBooking): Promise<boolean> {
    const { ceiling, ctx, kind, words } = booking;
    return velmuraConfirm(here, {
      icon: "campaign",
      title: "Confirm this Broadcast?",
      body: [
        "Shown on {0}, {1}, to at most {2} devices. That many are taken from your credit when Velmura approves it, and what it does not reach comes back.",
        broadcastContextLabel(lang, kind, ctx),
        windowOf(booking, lang),
        ceiling,
      ],
      extra: (
        <Text as="p" verbatim maxLines={4} className={styles.words} data-testid="booking-confirm-words">
          {words}
        </Text>
      ),
      confirmLabel: "Confirm",
    });
  }

  return (
    <div className={styles.list}>
      <Text as="h3">Broadcasts</Text>
      <Text as="p" className={styles.quiet} data-testid="bookings-what">
        Book one in the portal. It runs only after this profile's key confirms it here and Velmura has read
        it.
      </Text>
      {err !== undefined && (
        <Text as="p" className={styles.problem} data-testid="bookings-error">
          {err}
        </Text>
      )}
      {!list && err === undefined && <ProgressRing size={20} label="Loading…" />}
      {list?.length === 0 && err === undefined && (
        <Text as="p" className={styles.quiet} data-testid="bookings-none">
          No Broadcast is booked.
        </Text>
      )}
      {list?.map((booking) => (
        <BookingCard
          key={booking.id}
          booking={booking}
          floor={floor}
          working={working === booking.id}
          onAct={working === undefined ? (confirms) => void run(booking, confirms) : undefined}
        />
      ))}
    </div>
  );
}

interface BookingCardProps {
  booking: BroadcastBooking;
  floor: number;
  /** It is being confirmed or discarded. */
  working: boolean;
  /** Confirms it, or else discards it. Absent while any is worked on. */
  onAct: ((confirms: boolean) => void) | undefined;
}

export function BookingCard({ booking, floor, working, onAct }: BookingCardProps) {
  const lang = useLang();
  const { ceiling, ctx, id, kind, refunded, status, words } = booking;
  const why = whyOver(booking);
  const place = [broadcastContextLabel(lang, kind, ctx), windowOf(booking, lang), ceiling].join(" · ");
  return (
    <SurfaceCard inset={12} testId={`booking-${id}`}>
      <div className={styles.booking}>
        <Text verbatim maxLines={2} className={styles.words}>
          {words}
        </Text>
        <Text verbatim data-testid={`booking-where-${id}`}>
          {place}
        </Text>
        <Text verbatim className={styles.state} data-testid={`booking-state-${id}`}>
          {stateOf(booking, floor, lang)}
        </Text>
        {why && (
          <Text className={styles.quiet} data-testid={`booking-note-${id}`}>
            {why}
          </Text>
        )}
        {refunded > 0 && (
          <Text className={styles.quiet} slots={[refunded]}>
            {"{0} given back to your credit"}
          </Text>
        )}
        {BroadcastBooking.waiting(booking) && (
          <div className={styles.actions}>
            <VelmuraButtonBar>
              {status === "draft" && (
                <VelmuraButton
                  label="Confirm"
                  icon="verified"
                  onPressed={onAct && (() => onAct(true))}
                  busy={working}
                  testId={`booking-confirm-${id}`}
                />
              )}
              <VelmuraButton
                label="Discard"
                kind="secondary"
                onPressed={onAct && (() => onAct(false))}
                testId={`booking-discard-${id}`}
              />
            </VelmuraButtonBar>
          </div>
        )}
      </div>
    </SurfaceCard>
  );
}

const reasons: ReadonlyMap<string, string> = new Map([
  ["by_business", "You ended it early."],
  ["ceiling", "It reached its ceiling."],
  ["window", "Its window closed."],
  ["gone", "Its post or its business record is no longer there."],
  ["by_velmura", "Velmura stopped it."],
  ["by_audience", "Enough readers Dampened it."],
]);

function whyOver(booking: BroadcastBooking): string | undefined {
  const { note, status } = booking;
  if (!note || BroadcastBooking.waiting(booking) || status === "live") return undefined;
  return reasons.get(note) ?? note;
}

function stateOf({ ceiling, reach, status }: BroadcastBooking, floor: number, lang: Lang): string {
  const reached = reach ?? lang.tx("fewer than {0}", floor);
  const states = {
    draft: () => lang.tx("Waiting for you to confirm"),
    signed: () => lang.tx("Waiting for Velmura to read it"),
    live: () => lang.tx("Running · reached {0} of {1}", reached, ceiling),
    refused: () => lang.tx("Not approved"),
    ended: () => lang.tx("Ended · reached {0}", reached),
    stopped: () => lang.tx("Stopped · reached {0}", reached),
  };
  return states[status]();
}

function windowOf({ from, until }: BroadcastBooking, lang: Lang): string {
  return `${webWhen(from * 1000, lang)} – ${webWhen(until * 1000, lang)}`;
}
