import type { IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { noAnswer } from "../service/refusal-texts.ts";

/** How it stands with what only the service knows. */
export interface Asking {
  readonly waiting: boolean;
  again(): void;
}

interface UnansweredRowProps {
  icon: IconName;
  title: string;
  asking: Asking;
  testId?: string;
}

/** In the place of a setting whose value isn't known yet. After a failure, a tap asks again. */
export function UnansweredRow({ asking: { again, waiting }, ...look }: UnansweredRowProps) {
  if (waiting) return <PanelRow {...look} trailing={<ProgressRing size={18} label="Loading…" />} />;
  return <PanelRow {...look} subtitle={noAnswer} onTap={again} />;
}
