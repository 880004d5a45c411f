import { ObjectClass } from './constants';
import { HandleObject } from './handle-object';
import type { Session } from './session';
import {
  type AttributeName,
  type AttributeTemplate,
  type AttributeValue,
  attributeType,
  encodeAttributes,
  type PlainValue,
  parseValue,
  Template,
} from './template';
import type { Attribute, Handle } from './types';

type Values<N extends AttributeName> = { [K in N]: AttributeValue<K> };

/** An object of a token or session, as one session sees it. Nothing is cached. */
export class TokenObject extends HandleObject {
  constructor(
    handle: Handle,
    readonly session: Session,
  ) {
    super(handle, session.lib);
  }

  get class(): ObjectClass {
    return this.getAttribute('class');
  }

  /** One attribute by name, or the bytes of one by its number. */
  getAttribute<N extends AttributeName>(name: N): AttributeValue<N>;
  getAttribute(type: number): Buffer;
  getAttribute(attribute: AttributeName | number): unknown {
    if (typeof attribute === 'number') return this.read([attribute], false)[0]!.value;
    return this.getAttributes([attribute])[attribute];
  }

  /** All in one call; fails when the token withholds or lacks one of them. */
  getAttributes<N extends AttributeName>(names: N[]): Values<N> {
    return this.parse(names, false) as Values<N>;
  }

  /** All in one call; those that the token withholds or lacks are left out. */
  tryGetAttributes<N extends AttributeName>(names: N[]): Partial<Values<N>> {
    return this.parse(names, true);
  }

  /** Sets one attribute, by name or by number. */
  setAttribute<N extends AttributeName>(name: N, value: NonNullable<AttributeTemplate[N]>): void;
  setAttribute(type: number, value: PlainValue): void;
  setAttribute(attribute: AttributeName | number, value: unknown): void {
    const plain =
      typeof attribute === 'number'
        ? [{ type: attribute, value: value as PlainValue }]
        : Template.toPkcs11({ [attribute]: value });
    const encoded = encodeAttributes(plain, this.lib.ulongSize);
    this.lib.C_SetAttributeValue(this.session.handle, this.handle, encoded);
  }

  /** The same object as the kind that its class asks for. */
  toTyped(): TokenObject {
    const objectClass = this.class;
    const build = objectTypes.get(objectClass);
    if (!build) throw new Error(`Unsupported object class '${ObjectClass[objectClass] ?? objectClass}'`);
    return build(this);
  }

  toJSON(): { handle: string } {
    return { handle: this.handle.toString('hex') };
  }

  private parse<N extends AttributeName>(names: N[], partial: boolean): Partial<Values<N>> {
    const answers = this.read(names.map(attributeType), partial);
    const values: Partial<Values<N>> = {};
    names.forEach((name, index) => {
      const value = answers[index]?.value;
      if (value) values[name] = parseValue(name, value);
    });
    return values;
  }

  private read(types: number[], partial: boolean): Partial<Attribute>[] {
    return this.lib.C_GetAttributeValue(this.session.handle, this.handle, types, partial);
  }
}

class DataObject extends TokenObject {}
export class PublicKeyObject extends TokenObject {}
export class PrivateKeyObject extends TokenObject {}
export class SecretKeyObject extends TokenObject {}

type ObjectType = new (handle: Handle, session: Session) => TokenObject;
const as = (Type: ObjectType) => (object: TokenObject) => new Type(object.handle, object.session);

/** How `toTyped` builds an object, by its class. Certificates are added by those who tell their kinds apart. */
export const objectTypes = new Map<ObjectClass, (object: TokenObject) => TokenObject>([
  [ObjectClass.DATA, as(DataObject)],
  [ObjectClass.PUBLIC_KEY, as(PublicKeyObject)],
  [ObjectClass.PRIVATE_KEY, as(PrivateKeyObject)],
  [ObjectClass.SECRET_KEY, as(SecretKeyObject)],
]);
