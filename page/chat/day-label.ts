import { lazy } from "../../common/lazy";

const DAY_MS = 86_400_000;
const weekday = lazy(() => new Intl.DateTimeFormat(undefined, { weekday: "long" }));
const dayOfYear = lazy(() => new Intl.DateTimeFormat(undefined, { month: "long", day: "numeric" }));
const wholeDate = lazy(() => new Intl.DateTimeFormat(undefined, { dateStyle: "long" }));

/** The day in words, as near as it is. Also right where a day was an hour longer or shorter. */
export function agentDayLabel(when: Date, now: Date): string {
  if (!(when.getTime() > 0)) return "Recent";
  const midnight = (date: Date) => new Date(date).setHours(0, 0, 0, 0);
  const days = Math.round((midnight(now) - midnight(when)) / DAY_MS);
  if (days === 0) return "Today";
  if (days === 1) return "Yesterday";
  if (days > 1 && days < 7) return weekday().format(when);
  return (when.getFullYear() === now.getFullYear() ? dayOfYear() : wholeDate()).format(when);
}
