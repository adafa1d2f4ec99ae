import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { IconOrb } from "#ui/settings/icon-orb.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { VelmuraSwitchTile } from "#ui/settings/switch-tile.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { openVoiceEditScreen } from "../profiles/editor/open-editor.ts";
import { openV4Muted } from "../profiles/own/open-muted.ts";
import { isMoving } from "../service/refusal-texts.ts";
import styles from "./echoes-settings.module.css";
import { FollowListsRow } from "./follow-lists-row.tsx";
import { type Asking, UnansweredRow } from "./unanswered-row.tsx";

/**
 * Used for the text alone: what is left comes from `hype.hypeLeft`. The subtitle also says "three"
 * in words, so the two have to change together.
 */
const amplifiesAWeek = 3;

/** What the user can choose about the public side. */
export function EchoesSettingsScreen() {
  const voice = useApp(({ zidure }) => zidure.profile.myVoice);
  const asking = useOwnAnswers();
  return (
    <SettingsFrame title="Settings">
      <div data-testid="echoes-settings">
        <Section title="YOUR @HANDLE">
          <OfHandle voice={voice} asking={asking} />
        </Section>
        <Section title="COMMUNITIES">
          <PostDefaults />
        </Section>
        <Section title="YOUR FEEDS">
          <OfFeeds hasHandle={voice !== undefined} />
        </Section>
      </div>
    </SettingsFrame>
  );
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <Text as="h2" className={styles.heading}>
        {title}
      </Text>
      <ListPanel>{children}</ListPanel>
    </section>
  );
}

/** Only the service knows what another device has changed, and ever whether the user's lists are open. */
function useOwnAnswers(): Asking {
  const { followLists, profile } = useAppState().zidure;
  // On the first drawing the effect hasn't run and `busy` is still false. Without this flag the
  // rows would for a moment look as if the asking were over.
  const [isDone, setDone] = useState(false);
  const { busy, run } = useAction(async () => {
    const voice = await profile.loadMyVoice({ force: true });
    // The counts are asked for by the id of the profile, so they have to wait for it, and without
    // a profile there is nothing to ask.
    if (voice) await followLists.followCounts(voice.id);
    setDone(true);
  });
  // The effect has no dependencies and so asks when the screen opens, not at each drawing, while
  // the effect event still calls the latest `run`.
  const begin = useEffectEvent(() => void run());
  useEffect(() => begin(), []);
  return { waiting: busy || !isDone, again: () => void run() };
}

function OfHandle({ asking, voice }: { asking: Asking; voice: PublicEcho | undefined }) {
  const here = usePlace();
  const isKnown = useApp(
    ({ zidure: { access, profile } }) => profile.myVoiceLoaded || access.publicGate !== undefined,
  );
  const moving = useApp(({ zidure }) => zidure.profile.voiceMove);
  // The record is replaced by each change.
  const takesRequests = voice?.dm ?? false;
  if (!voice && !isKnown) return <UnansweredRow icon="alternateEmail" title="Your @handle" asking={asking} />;
  if (!voice && moving)
    return <PanelRow icon="alternateEmail" title={["@{0}", moving.handle]} subtitle={isMoving} />;
  if (!voice)
    return (
      <PanelRow
        icon="alternateEmail"
        title="No @handle yet"
        subtitle="Make one from Zidure, Profile. These settings are about it."
      />
    );
  // From here on there is a profile. The switch takes its position from the record's `dm`, and
  // whatever `updateVoice` resolves to is handed to `tellOutcome` for the user to see.
  return (
    <>
      <FollowListsRow handle={voice.handle} asking={asking} />
      <Switch
        icon="mailOutline"
        title="Take message requests"
        subtitle={
          takesRequests
            ? ["People who find @{0} can ask to talk. Nothing opens unless you accept.", voice.handle]
            : ["Nobody can send @{0} a message request.", voice.handle]
        }
        on={takesRequests}
        turn={async (on) => tellOutcome(here, await here.app.zidure.profile.updateVoice(on))}
        testId="echoes-set-requests"
      />
      <PanelRow
        icon="tune"
        title="Profile and topics"
        subtitle="Your name, bio and picture, and your topics"
        onTap={() => void openVoiceEditScreen(here)}
        testId="echoes-set-profile"
      />
    </>
  );
}

/** What a new post in an exclusive community begins with. */
function PostDefaults() {
  // Each switch hands over its own field alone, `shots` or `saves`, so neither needs to know how
  // the other stands.
  const { v4 } = useAppState().zidure;
  const { saves, shots } = useApp(({ zidure }) => zidure.v4.postDefaults);
  return (
    <>
      <Switch
        icon={shots ? "screenshot" : "noPhotography"}
        title="Allow screenshots of my posts"
        subtitle="What a new post of yours in an exclusive community starts with. Each post can still choose."
        on={shots}
        turn={(on) => v4.setPostDefaults({ shots: on })}
        testId="echoes-set-shots"
      />
      <Switch
        icon={saves ? "centerFocusStrong" : "block"}
        title="Allow saving my posts"
        subtitle="Whether members may keep a new post of yours in their Reruv."
        on={saves}
        turn={(on) => v4.setPostDefaults({ saves: on })}
        testId="echoes-set-saves"
      />
    </>
  );
}

function OfFeeds({ hasHandle }: { hasHandle: boolean }) {
  const here = usePlace();
  // The device's own word for itself, put into the texts about where the history is kept.
  const { word } = here.app.program.platform.device;
  const { left, searches } = useApp(({ zidure }) => ({
    left: zidure.hype.hypeLeft,
    searches: zidure.search.history.size,
  }));

  // Reached only with at least one search, since the row gets no `onTap` at zero.
  function clear(): void {
    here.app.zidure.search.clearSearchHistory();
    showVelmuraSnack(here, "Search history cleared", { kind: "success" });
  }

  // Texts with numbers are given as a pattern and its values: with `left` at 2, "{0} of {1} left"
  // reads "2 of 3 left". The search row has a text of its own for none and for one, and uses the
  // pattern from two on. The Flashbacks row is there only while a profile is known, so it can
  // appear after the others.
  return (
    <>
      <PanelRow
        icon="block"
        title="Muted and blocked"
        subtitle="The @handles, names and communities you stopped seeing"
        onTap={() => void openV4Muted(here)}
        testId="echoes-set-muted"
      />
      <PanelRow
        icon="search"
        title="Clear search history"
        subtitle={
          searches === 0
            ? `Nothing to clear. It is kept on this ${word} only.`
            : searches === 1
              ? `1 search, kept on this ${word} only`
              : [`{0} searches, kept on this ${word} only`, searches]
        }
        onTap={searches > 0 ? clear : undefined}
        testId="echoes-set-search"
      />
      <PanelRow
        icon="rocketLaunch"
        title="Amplifies this week"
        subtitle={[
          "{0} of {1} left. A new three every Monday; nobody is told which posts you amplified.",
          left,
          amplifiesAWeek,
        ]}
        testId="echoes-set-amplify"
      />
      {hasHandle && (
        <PanelRow
          icon="history"
          title="My Flashbacks"
          subtitle="Every Vazad you posted, with its views, likes and replies"
          onTap={() => void here.app.zidure.flashWays.openFlashbacks(here)}
          testId="echoes-set-flashbacks"
        />
      )}
    </>
  );
}

interface SwitchProps {
  icon: IconName;
  title: string;
  subtitle: Words;
  on: boolean;
  /**
   * May return a promise or nothing; the result isn't looked at here, but goes to `attempt`.
   */
  turn: (on: boolean) => unknown;
  testId: string;
}

/**
 * `texts` is whatever isn't named here: title, subtitle and test id. A field added to
 * `SwitchProps` therefore reaches the tile as well, unless it is taken out first.
 */
function Switch({ icon, on, turn, ...texts }: SwitchProps) {
  const here = usePlace();
  return (
    <VelmuraSwitchTile
      {...texts}
      secondary={<IconOrb name={icon} size={42} />}
      contentPadding={0}
      value={on}
      onChanged={(wanted) => attempt(here, () => turn(wanted))}
    />
  );
}
