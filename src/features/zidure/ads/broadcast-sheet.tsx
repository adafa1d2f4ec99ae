/*
 * Explains why a paid post is shown and offers ways to see less of such posts: a daily limit, a
 * refusal of its topic, and dampening this one. It keeps no state of its own. What the switches
 * show is read from `zidure.broadcasts`, their setters write there, and `app.changed()` follows
 * each real change. The switches leave the sheet open, while Dampen closes it.
 */
import type { PageProps } from "#core/pages.ts";
import { shownName } from "#records/shown-name.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./ads-sheets.module.css";
import { Broadcast } from "./broadcast.ts";
import { broadcastContextLabel } from "./labels.ts";

export function BroadcastSheetBody({ broadcast, close }: { broadcast: Broadcast } & PageProps) {
  const lang = useLang();
  const { broadcasts } = useAppState().zidure;
  // A hashtag Broadcast has no topic, so the lookup gets "" for it. Without a topic that `byCode`
  // knows, the second switch is left out, since `setBroadcastTopicOff` ignores codes it doesn't
  // find there.
  const topic = EchoTopics.byCode(Broadcast.topic(broadcast) ?? "");
  const { fewer, off } = useApp(({ zidure }) => ({
    fewer: zidure.broadcasts.bcDial === "fewer",
    off: zidure.broadcasts.isTopicOff(broadcast),
  }));
  const { by, ctx, kind } = broadcast;

  function dampen(): void {
    // Not awaited: the dampened list is changed and saved before the first `await` inside, so the
    // sheet can close at once while the service is still being told. A refusal from the service is
    // swallowed there and leaves the Broadcast dampened here.
    void broadcasts.dampenBroadcast(broadcast);
    close();
  }

  return (
    <div className={styles.sheet}>
      <Text
        as="p"
        slots={[shownName(by), broadcastContextLabel(lang, kind, ctx)]}
        data-testid="broadcast-why"
      >
        {"{0} paid for this post to be shown on {1}. Velmura checked who they are and read the post first."}
      </Text>
      <Text as="p" className={styles.quiet} data-testid="broadcast-same">
        Everybody reading there is shown the same one. Nothing about you chose it: the request that brought it
        carried no account and no token.
      </Text>
      <Text as="p" className={styles.quiet}>
        {
          'When it has been on your screen, and once more if you open it, this device sends a count that says "one more device" and cannot say which: one of each a day.'
        }
      </Text>
      <VelmuraSwitchTile
        title="Fewer Broadcasts"
        subtitle="No more than three different ones a day."
        value={fewer}
        onChanged={(on) => broadcasts.setBroadcastDial(on ? "fewer" : "all")}
        contentPadding={0}
        testId="broadcast-fewer"
      />
      {topic && (
        <VelmuraSwitchTile
          title={["None on {0}", lang.tx(topic.label)]}
          subtitle="Drop every Broadcast booked on this topic."
          value={off}
          onChanged={(on) => broadcasts.setBroadcastTopicOff(topic.code, on)}
          contentPadding={0}
          testId="broadcast-topic-off"
        />
      )}
      <Text as="p" className={styles.quiet}>
        These two stay on this device. Changing them sends nothing.
      </Text>
      <VelmuraButtonBar note="Drops it here, and counts once against it. Enough Dampens stop a Broadcast for everybody.">
        <VelmuraButton
          label="Dampen"
          kind="secondary"
          icon="volumeDown"
          onPressed={dampen}
          testId="broadcast-dampen"
        />
      </VelmuraButtonBar>
    </div>
  );
}
