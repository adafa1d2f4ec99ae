/*
 * Draws the single row that stands for all waiting requests: a few faces, a line that says who
 * asks, and a dot while some are fresh. Faces and line are taken from the same list, so both begin
 * with its first request. A tap opens the page with the whole list.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { AskerAvatar } from "./asker.tsx";
import { openEchoRequests } from "./open-requests.ts";
import styles from "./requests.module.css";
import { VoiceRequest } from "./voice-request.ts";

interface EchoRequestsRowProps {
  /**
   * The order counts: the first one gives the name in the line, and the first three give the
   * faces.
   */
  requests: readonly VoiceRequest[];
  /** Some have come since the list was last opened. */
  fresh: boolean;
}

/** Says in the notifications that somebody asks to talk, and leads to them. */
export function EchoRequestsRow({ requests, fresh }: EchoRequestsRowProps) {
  const here = usePlace();
  return (
    <button
      type="button"
      className={styles.summary}
      data-testid="notif-requests-row"
      onClick={() => void openEchoRequests(here)}
    >
      <span className={styles.faces}>
        {requests.slice(0, 3).map((request) => (
          <span key={request.id}>
            <AskerAvatar request={request} size={38} />
          </span>
        ))}
      </span>
      <span className={styles.texts}>
        <Text className={styles.name}>Message requests</Text>
        <Text
          {...worded(whoAsks(requests))}
          maxLines={1}
          className={styles.handle}
          data-testid="notif-requests-who"
        />
      </span>
      {fresh && <span className={styles.dot} data-testid="notif-requests-dot" />}
      <span className={styles.on} data-testid="notif-requests-chevron">
        <Icon name="chevronRight" size={22} />
      </span>
    </button>
  );
}

/**
 * A single name goes through verbatim, as it is no phrase of the program. With five requests,
 * others holds four, which gives "{0} + {1} others" with the first name and 4; with two, the
 * singular phrase is taken. An empty list gives an empty text.
 */
function whoAsks(requests: readonly VoiceRequest[]): Words {
  const [first, ...others] = requests;
  if (!first) return "";
  const name = VoiceRequest.nameOf(first);
  if (others.length === 0) return verbatim(name);
  return others.length === 1 ? ["{0} + 1 other", name] : ["{0} + {1} others", name, others.length];
}
