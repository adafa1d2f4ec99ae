/*
 * Shows the elements of the public side with sample values, to be looked at and tried out. Each
 * exported sample wraps its elements in `Public`, which sets the public theme around them. What
 * can be chosen is held in local state, so the samples react to taps without any service behind
 * them.
 */
import { type ReactNode, useMemo, useState } from "react";
import { themeOf } from "#ui/theme/theme.ts";
import { ThemeScope, useTheme } from "#ui/theme/themed.tsx";
import { publicTheme } from "../front/public-theme.ts";
import { V4FilterCapsule, V4Segmented, V4Tabs } from "./forms/choosers.tsx";
import { V4Capsule, V4CapsuleButton, V4PrimaryButton } from "./forms/v4-buttons.tsx";
import { V4Action, V4Bubble } from "./posts/action-buttons.tsx";
import { V4PostHeader } from "./posts/post-header.tsx";
import { TopicChips, TopicPicker } from "./topics/topic-chips.tsx";

const row = { display: "flex", flexWrap: "wrap", gap: 10, alignItems: "center" } as const;

/**
 * Puts the variants next to each other: plain and filled, with words and with an icon alone, on
 * the page and over media. The handlers do nothing.
 */
export function PublicButtons() {
  return (
    <Public>
      <V4PrimaryButton label="Start" onPressed={() => {}} />
      <div style={row}>
        <V4CapsuleButton label="Following" onPressed={() => {}} />
        <V4CapsuleButton label="Follow" icon="add" filled onPressed={() => {}} />
        <V4Capsule icon="settings" tip="Settings" onTap={() => {}} />
        <V4Capsule icon="close" tip="Close" overMedia onTap={() => {}} />
      </div>
    </Public>
  );
}

export function PublicChoosers() {
  // Shared by the tabs and the segments, so a tap on either moves both; each has three labels,
  // which keeps the index valid for the two. The counts show the three cases of `V4Segmented`: 0
  // draws nothing, 7 is drawn as it is, and 100 becomes "99+".
  const [chosen, setChosen] = useState(0);
  // One of the two filters is on at any time, as the second shows the opposite.
  const [filtered, setFiltered] = useState(true);
  return (
    <Public>
      <V4Tabs
        labels={["Posts", "Replies", "Reposts"]}
        selected={chosen}
        onSelect={setChosen}
        testId="kit-tab"
      />
      <V4Segmented
        labels={["Followers", "Following", "Requests"]}
        selected={chosen}
        onChange={setChosen}
        counts={[0, 7, 100]}
      />
      <div style={row}>
        <V4FilterCapsule label="Chapters" selected={filtered} onTap={() => setFiltered(!filtered)} />
        <V4FilterCapsule label="Clips" selected={!filtered} onTap={() => setFiltered(!filtered)} />
      </div>
    </Public>
  );
}

export function PublicTopics() {
  // What is picked below shows at once in both rows of chips.
  const [codes, setCodes] = useState<readonly string[]>(["tech", "food"]);
  return (
    <Public>
      <TopicChips codes={codes} />
      <TopicChips codes={codes} size={20} labels />
      <TopicPicker codes={codes} onChange={setCodes} />
    </Public>
  );
}

/**
 * The Repost action has no `onTap`, which shows it beside one that can be pressed.
 */
export function PublicPostParts() {
  return (
    <Public>
      <V4PostHeader avatar={null} name="Mira Solen" handle="@mirasolen" age="3h">
        <V4Action icon="moreVert" tip="More" onTap={() => {}} />
      </V4PostHeader>
      <div style={row}>
        <V4Action icon="favorite" tip="Like" count="12" colour="var(--danger)" pressed onTap={() => {}} />
        <V4Action icon="repeat" tip="Repost" />
      </div>
      <div style={{ ...row, background: "black" }}>
        <V4Bubble icon="favorite" label="Like this" count={12} onTap={() => {}} />
      </div>
    </Public>
  );
}

/** In the colours of the public side, whichever theme the kit shows. */
function Public({ children }: { children: ReactNode }) {
  // Read outside the new scope, so light or dark still follows the kit while the colours are the
  // public ones.
  const { brightness } = useTheme().tokens.palette;
  // Built again only when the brightness changes, so the scope keeps the same theme object between
  // drawings.
  const theme = useMemo(() => themeOf(publicTheme[brightness]), [brightness]);
  return (
    <ThemeScope theme={theme}>
      <div style={{ display: "grid", gap: 14, padding: 12, background: "var(--page)" }}>{children}</div>
    </ThemeScope>
  );
}
