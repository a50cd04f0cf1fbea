/**
 * A list that is read when somebody first looks into it. It passes for an ordinary one, also where it
 * is copied, changed or written as JSON: whoever forgets that it sleeps loses nothing.
 */
export function sleepingList<T>(read: () => T[]): T[] {
  let isAwake = false;
  const wake = (list: T[]) => {
    if (isAwake) return;
    isAwake = true;
    list.push(...read());
  };
  return new Proxy<T[]>([], {
    get(list, key, receiver) {
      wake(list);
      return Reflect.get(list, key, receiver);
    },
    has(list, key) {
      wake(list);
      return Reflect.has(list, key);
    },
    ownKeys(list) {
      wake(list);
      return Reflect.ownKeys(list);
    },
    getOwnPropertyDescriptor(list, key) {
      wake(list);
      return Reflect.getOwnPropertyDescriptor(list, key);
    },
  });
}
