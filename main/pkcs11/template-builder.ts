/*
 * Turns a request in WebCrypto terms into the PKCS#11 attributes for one object. `build` sets what
 * objects have in common, then adds the attributes of the object's type, with usages translated
 * into flags. Options that are missing become explicit false values, except for label, id and
 * `alwaysAuth`, which are left out.
 */
import { CKC, ObjectClass } from '../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../platform/cryptoki/template';

export interface TemplateRequest {
  /** "copy" sets only whether the copy lies on the token. */
  action: 'copy' | 'import' | 'generate';
  type: 'private' | 'public' | 'secret' | 'request' | 'x509';
  attributes: {
    token?: boolean;
    label?: string;
    id?: Uint8Array;
    sensitive?: boolean;
    extractable?: boolean;
    alwaysAuthenticate?: boolean;
    /** WebCrypto usages. */
    usages?: readonly string[];
  };
}

/** Makes the templates with which objects are created, generated, imported and copied. */
export class TemplateBuilder {
  build({ action, type, attributes }: TemplateRequest): AttributeTemplate {
    const template: AttributeTemplate = { token: !!attributes.token };
    if (action === 'copy') return template;
    // An empty label counts as none, so the token gets no `label` attribute.
    if (attributes.label) template.label = attributes.label;
    // A request is stored as a data object, whose identifier is the object id; keys and
    // certificates use `id`. `Buffer.from` copies the bytes, so later changes to the caller's
    // array don't reach the template.
    if (attributes.id) template[type === 'request' ? 'objectId' : 'id'] = Buffer.from(attributes.id);
    return { ...template, ...attributesByType(type, attributes) };
  }
}

function attributesByType(
  type: TemplateRequest['type'],
  attributes: TemplateRequest['attributes'],
): AttributeTemplate {
  const { sign, verify, encrypt, decrypt, wrap, unwrap, derive } = usageFlags(attributes.usages ?? []);
  const secrecy = { sensitive: !!attributes.sensitive, extractable: !!attributes.extractable };
  switch (type) {
    case 'private': {
      // Only the flags that suit the private half are passed on. A usage such as `verify` in the
      // same list has no effect here, and the public case picks it up instead.
      const usages = { derive, sign, decrypt, unwrap };
      const template = { class: ObjectClass.PRIVATE_KEY, ...secrecy, private: true, ...usages };
      // Some tokens refuse the attribute even when it is false.
      return attributes.alwaysAuthenticate ? { ...template, alwaysAuth: true } : template;
    }
    case 'public':
      return { class: ObjectClass.PUBLIC_KEY, private: false, derive, verify, encrypt, wrap };
    case 'secret': {
      const usages = { derive, sign, verify, decrypt, encrypt, unwrap, wrap };
      return { class: ObjectClass.SECRET_KEY, ...secrecy, ...usages };
    }
    case 'request':
      return { class: ObjectClass.DATA, application: 'keyward-p11', private: false };
    case 'x509':
      return { class: ObjectClass.CERTIFICATE, certType: CKC.X_509, private: false };
  }
}

/**
 * Names are matched exactly and unknown ones are ignored. PKCS#11 has a single derive attribute,
 * so `deriveBits` or `deriveKey` alone is enough to set it.
 */
function usageFlags(usages: readonly string[]) {
  const has = (usage: string) => usages.includes(usage);
  const wrap = has('wrapKey');
  const unwrap = has('unwrapKey');
  return {
    sign: has('sign'),
    verify: has('verify'),
    wrap,
    unwrap,
    encrypt: unwrap || has('encrypt'),
    decrypt: wrap || has('decrypt'),
    derive: has('deriveBits') || has('deriveKey'),
  };
}
