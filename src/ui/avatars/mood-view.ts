import { type ComponentType, createContext } from "react";

interface MoodViewProps {
  account: string;
  /** Of its sides, in pixels. */
  size: number;
}

/** What shows a person in their present mood. It is drawn by a feature, and so given from above. */
export const MoodView = createContext<ComponentType<MoodViewProps> | undefined>(undefined);
