/** What an emulator says by itself when a program asks for its kind, its state, a place or a colour. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: all of them begin with one
const ANSWER = /^\x1b(?:\[[?>]?[\d;]*(?:[cnRt]|\$y)|[P\]].+)$/s;

/**
 * Several windows may show a terminal, and the emulator of each answers its programs: all but the
 * first answer would be taken for typed. So only that window answers in which somebody typed last,
 * and when it closes another one. Tells of each thing that an emulator says whether it counts.
 */
export function createAnswerFilter(sessionId: string, isNew: boolean): (data: string) => boolean {
  let isOurs = isNew;

  function claim(steal: boolean) {
    /** As long as the page lives. */
    const hold = () => {
      isOurs = true;
      return new Promise<never>(() => undefined);
    };
    navigator.locks.request(`terminal ${sessionId}`, { steal }, hold).catch(() => {
      isOurs = false;
      claim(false);
    });
  }
  claim(isNew);

  return (data) => {
    if (ANSWER.test(data)) return isOurs;
    if (!isOurs) {
      isOurs = true;
      claim(true);
    }
    return true;
  };
}
