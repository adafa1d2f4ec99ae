import { useEffect } from "react";
import type { Conversation } from "#records/conversation.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientIcon } from "#ui/elements/buttons/gradient.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { BothCalls } from "../../screen/call-buttons.tsx";
import { joinGroupCall } from "./call-flows.ts";
import styles from "./group-call-banner.module.css";

/** For the header of a group. While a call goes on there, its banner takes their place. */
export function GroupCallButtons({ conversation }: { conversation: Conversation }) {
  const { group } = conversation;
  const isOffered = useApp(({ calls }) => group && !group.ended && !calls.group.infoFor(group.id));
  return isOffered ? <BothCalls conversation={conversation} /> : null;
}

/** The call that goes on in a group, and the way into it. */
export function GroupCallBanner({ gid }: { gid: string }) {
  const here = usePlace();
  const { calls } = useAppState();
  const call = useApp(({ calls: { group }, clock }) => {
    const info = group.infoFor(gid);
    return {
      isOn: info !== undefined,
      video: info?.video,
      people: info?.participants.size ?? 0,
      isMine: group.gid === gid,
      entering: group.entering,
      minute: Math.trunc(clock.now() / 60_000),
    };
  });
  const { entering, isMine, isOn, minute, people, video } = call;
  // What is known of a call comes from others, and may be old.
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again each minute
  useEffect(() => {
    if (isOn && !isMine) calls.group.verifyGossip(gid);
  }, [calls, gid, isMine, isOn, minute]);
  if (!isOn) return null;
  return (
    <div className={styles.banner} data-testid="group-call-banner">
      <GradientIcon name={video ? "videocam" : "call"} size={18} />
      <Text maxLines={1} className={styles.text} slots={[people]}>
        {video ? "Video call · {0} in the call" : "Voice call · {0} in the call"}
      </Text>
      <button
        type="button"
        className={styles.join}
        aria-disabled={entering}
        data-testid="group-call-join"
        onClick={entering ? undefined : () => attempt(here, () => joinGroupCall(here, gid))}
      >
        {entering ? (
          <span data-testid="group-call-joining">
            <ProgressRing size={14} stroke={2} />
          </span>
        ) : (
          <Text>{isMine ? "Return" : "Join"}</Text>
        )}
      </button>
    </div>
  );
}
