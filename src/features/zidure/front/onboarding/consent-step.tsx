/*
 * Shows what the public side is and asks for two confirmations before the user can agree. The
 * ticks are local state; agreeing first records the consent in the app and then tells the caller
 * through onAgreed, which decides where to go next. All of it is drawn inside a frame that
 * measures itself and shrinks its content to fit a low window.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { showLegal } from "#features/legal/show-legal.ts";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4PrimaryButton } from "../../elements/forms/v4-buttons.tsx";
import styles from "./consent-step.module.css";

/**
 * The titles serve as React keys, so no two may be the same. A {0} in a text is filled with the
 * platform's word for the device; texts without it are given the same slot and don't use it.
 */
const points: readonly { icon: IconName; title: string; text: string }[] = [
  {
    icon: "public",
    title: "Public and Communities",
    text: "Public is open to anyone, Velmura included, and so are Open communities. Exclusive communities are invite only: their posts are sealed on the members' devices, and we cannot read them.",
  },
  {
    icon: "alternateEmail",
    title: "@handle or anonymous alias",
    text: "Post in Public as an @handle you choose, or stay anonymous: in each community you are a wave-mark, an alias that exists only there.",
  },
  {
    icon: "groups",
    title: "Communities and Conductors",
    text: "A community (:::name) is Open (anyone can read it) or Exclusive (invite only, members only). Its Conductor lets people in and can remove posts; Velmura acts on a report or a lawful order.",
  },
  {
    icon: "shield",
    title: "Nothing collected",
    text: "Your topics and the posts you save or see are kept on this {0} and in your own backup; the feed asks for each topic with no account. Zidure never collects your number, contacts or chats, and only a lawful order can open the sealed tag that ties a post to an account.",
  },
];

/** What the public side is, and the user's word that they have read it. */
export function ConsentStep({ onAgreed }: { onAgreed: () => void }) {
  const here = usePlace();
  const { word } = here.app.program.platform.device;
  // Both begin unticked and are kept only as long as this step is mounted. Until both are true the
  // button is given no action, so one tick is not enough.
  const [terms, setTerms] = useState(false);
  const [adult, setAdult] = useState(false);
  const agree = useAction(async () => {
    await here.app.zidure.access.acceptEchoConsent();
    // The caller is told only after the consent has been accepted; if that throws, this line isn't
    // reached. Whoever has left the place in the meantime isn't led on, as onAgreed may close a
    // page.
    if (!here.gone) onAgreed();
  });
  return (
    <Whole>
      <Text as="h1">Before you tune in</Text>
      <Text as="p" className={styles.lead}>
        Zidure is a different space from your chats. Read this once; nothing is fetched until you agree.
      </Text>
      {points.map(({ icon, text, title }) => (
        <div key={title} className={styles.point}>
          <Icon name={icon} size={22} />
          <div>
            <Text as="h2">{title}</Text>
            <Text as="p" slots={[[word]]}>
              {text}
            </Text>
          </div>
        </div>
      ))}
      <Box checked={terms} onChange={setTerms} testId="v4-consent-terms">
        <Text>{"I agree to the "}</Text>
        <button
          type="button"
          className={styles.link}
          data-testid="v4-consent-read-terms"
          onClick={() => void showLegal(here, "terms")}
        >
          <Text>Zidure terms</Text>
        </button>
        <Text verbatim>.</Text>
      </Box>
      <Box checked={adult} onChange={setAdult} testId="v4-consent-adult">
        <Text>I am 18 or older.</Text>
      </Box>
      <V4PrimaryButton
        label="Agree and open Zidure"
        onPressed={terms && adult ? agree.run : undefined}
        busy={agree.busy}
        testId="v4-consent-agree"
      />
    </Whole>
  );
}

interface BoxProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  testId: string;
  children: ReactNode;
}

/**
 * The label encloses the input, so a click on the words ticks the box too. A button among the
 * children is the exception: by the rules of HTML a click on it doesn't reach the checkbox, so
 * reading the terms doesn't accept them.
 */
function Box({ checked, onChange, testId, children }: BoxProps) {
  return (
    <label className={styles.box} data-testid={testId}>
      <input type="checkbox" checked={checked} onChange={({ target }) => onChange(target.checked)} />
      <span>{children}</span>
    </label>
  );
}

/** Below that nobody could read it: then it scrolls. */
const smallest = 0.7;

/** Everything is in sight at once: in a low window it gets smaller. */
function Whole({ children }: { children: ReactNode }) {
  const room = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  // The observer also reports once when it begins to observe, so the first scale needs no call of
  // its own and is set before the content is painted.
  useLayoutEffect(() => {
    const outer = room.current;
    const inner = content.current;
    if (!outer || !inner) return;
    const observer = new ResizeObserver(() => {
      // offsetHeight leaves the scale out, so the result doesn't feed back into the measure. A
      // room of 600 for content of 750 gives 0.8 and a margin of -150, which leaves just 600. A
      // room of 400 would give 0.53, is held at 0.7, and the content scrolls at 525. A room of 900
      // stays at 1.
      const scale = Math.min(1, Math.max(smallest, outer.clientHeight / inner.offsetHeight));
      inner.style.scale = `${scale}`;
      // What is scaled keeps its place in the layout, and that would leave something to scroll.
      inner.style.marginBlockEnd = `${(scale - 1) * inner.offsetHeight}px`;
    });
    // Both can change the scale: the room with the window, the content when its lines wrap
    // differently.
    observer.observe(outer);
    observer.observe(inner);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={room} className={styles.room} data-scrolls>
      <div ref={content} className={styles.content}>
        {children}
      </div>
    </div>
  );
}
