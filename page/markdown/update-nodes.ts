/**
 * Gives the host the content of another node, which is used up. What is equal already stays, with the
 * user's selection in it and whatever listens there: elements whose listeners do different things have
 * to differ in an attribute. The first `kept` nodes stay too, whatever they are.
 */
export function updateNodes(host: Node, wanted: Node, kept = 0): void {
  const before = [...host.childNodes].slice(kept);
  const after = [...wanted.childNodes];
  for (const [index, node] of after.entries()) {
    const old = before[index];
    if (!old) host.appendChild(node);
    else if (!old.isEqualNode(node)) updateNode(old, node);
  }
  for (const old of before.slice(after.length)) old.remove();
}

function updateNode(old: ChildNode, node: ChildNode) {
  if (old instanceof Text && node instanceof Text) {
    if (node.data.startsWith(old.data)) old.appendData(node.data.slice(old.data.length));
    else old.data = node.data;
  } else if (old.cloneNode().isEqualNode(node.cloneNode())) {
    updateNodes(old, node);
  } else {
    old.replaceWith(node);
  }
}
